import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { parseTaskYaml } from '@velto/shared/tasks/storage';
import { seedUsedHome, type UsedHome } from '@velto/test-kit/used-home';
import type { Locator } from 'playwright-core';
import { expect, test } from 'vitest';
import { button, setUpDesktop } from './support/index.ts';

const PLAN = `id: notes
title: Release notes
goal: Write and publish the notes
token_budget: 900000
nodes:
  - { id: draft, title: Draft, prompt: Draft the notes, retry: { limit: 1 } }
  - { id: publish, title: Publish, prompt: Publish them, depends_on: [draft], approval: true }`;

let used: UsedHome;
const desktop = setUpDesktop({ prepare: (home) => void (used = seedUsedHome(home, { chats: 1000, longChats: [] })) });

const column = (name: string) => desktop.page.getByRole('region', { name, exact: true });
const tile = (within: string, name: string) => column(within).getByRole('article', { name, exact: true });
const taskFile = () => join(used.workspaceRoot, 'tasks', 'release-notes', 'task.yaml');
const openBoard = () => desktop.page.getByRole('navigation').getByText('Tasks', { exact: true }).click();

async function editTask(): Promise<void> {
  await button(tile('Done', 'Release notes'), 'More').click();
  await desktop.page.getByRole('menuitem', { name: 'Edit task' }).click();
}

async function middleOf(element: Locator) {
  const { x, y, width, height } = (await element.boundingBox())!;
  return { x: x + width / 2, y: y + height / 2 };
}

test('draws few of 1,000 tiles, and one is moved by keyboard and by touch', async () => {
  const { page } = desktop;
  await page.getByRole('navigation').waitFor();
  await page.evaluate(() => localStorage.setItem('velto-experience-level', '400'));
  await page.reload();
  await button(page, 'Show the board').click();
  await button(column('To do'), 'New task').click();
  await page.keyboard.type('Water the plants\n');
  await button(tile('To do', 'Water the plants'), 'More').press('Enter');
  await page.getByRole('menuitem', { name: 'Move to' }).press('Enter');
  await page.getByRole('menuitem', { name: 'In progress' }).press('Enter');
  const title = button(tile('In progress', 'Water the plants'), 'Water the plants');
  await title.and(page.locator(':focus')).waitFor();
  expect(await page.getByRole('article').count()).toBeLessThan(60);

  const finger = await page.context().newCDPSession(page);
  const goal = await middleOf(column('Done'));
  await finger.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: [await middleOf(title)] });
  await page.locator('[data-dnd-dragging]').first().waitFor();
  const isOverGoal = async () => {
    goal.y += 1;
    await finger.send('Input.dispatchTouchEvent', { type: 'touchMove', touchPoints: [goal] });
    return column('Done').locator('[data-drop-target]').count();
  };
  await expect.poll(isOverGoal).toBe(1);
  await finger.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] });
  await tile('Done', 'Water the plants').waitFor();
});

test('a title that is being typed goes on after a look elsewhere', async () => {
  const { page } = desktop;
  await button(tile('Done', 'Water the plants'), 'Add subtask').click();
  await page.keyboard.type('Fill');
  await page.getByRole('navigation').getByText('Files', { exact: true }).click();
  await openBoard();
  await page.locator('article textarea:focus').waitFor();
  await page.keyboard.type(' the can');
  await page.keyboard.press('Enter');
  await button(tile('Done', 'Water the plants'), 'Subtasks').click();
  await tile('Done', 'Water the plants').getByText('Fill the can').waitFor();
});

test('a chat becomes a task without its deleted connector', async () => {
  const { page } = desktop;
  const command = JSON.stringify({ type: 'setSources', sourceSlugs: ['old-tracker'] });
  await page.evaluate(`desktopAPI.sessionCommand('${used.chatIds[0]}', ${command})`);
  await button(column('To do').getByRole('article').first(), 'More').click();
  await page.getByRole('menuitem', { name: 'Edit task' }).click();
  await page.getByRole('group', { name: 'Connectors' }).getByText('None').waitFor();
  await button(page, 'Cancel').click();
});

test('a goal becomes a task, which runs, waits for approval and ends', async () => {
  const { page } = desktop;
  desktop.answer(
    { text: `\`\`\`yaml\n${PLAN}\n\`\`\`` },
    { text: 'Drafted.' },
    { text: 'Published.' },
    { text: 'VERDICT: PASS' },
  );
  await button(page, 'Plan a task').click();
  await page.getByRole('textbox', { name: 'Goal' }).fill('Write the notes');
  await button(page, 'Generate plan').click();
  await page.getByText('After Draft').waitFor();
  await button(page, 'Create and run').click();
  await page.getByRole('main').getByText('Drafted.').first().waitFor();
  await openBoard();
  await button(tile('In progress', 'Release notes'), 'Release notes').click();
  await button(page, 'Approve').click();
  await page.getByRole('group', { name: 'Latest run' }).getByText('Done').waitFor();
  await button(page.getByRole('dialog', { name: 'Release notes' }), 'Close').click();
  await tile('Done', 'Release notes').getByText('2/2').waitFor();
});

test('a form outlasts a look at the board and at the chat, and its window, and saved unchanged it means the same', async () => {
  const { page } = desktop;
  const before = parseTaskYaml(readFileSync(taskFile(), 'utf8')).spec;
  const goal = page.getByRole('textbox', { name: 'Goal' });
  await editTask();
  await page.getByRole('radio', { name: 'Results' }).click();
  await page.getByText('Published.').waitFor();
  await page.getByRole('radio', { name: 'Definition' }).click();
  await goal.fill('Half a thought');
  await openBoard();
  await editTask();
  await button(page, 'Open chat').click();
  await page.reload();
  await button(page, 'Edit task').click();
  expect(await goal.inputValue()).toBe('Half a thought');
  await goal.fill(before!.goal);
  await button(page, 'Save').click();
  await tile('Done', 'Release notes').waitFor();
  expect(parseTaskYaml(readFileSync(taskFile(), 'utf8')).spec).toEqual(before);
});

test('a change to the file while the form is open is not overwritten unasked', async () => {
  const { page } = desktop;
  await editTask();
  await page.getByRole('textbox', { name: 'Goal' }).fill('My goal');
  const theirs = readFileSync(taskFile(), 'utf8').replace('900000', '5000');
  writeFileSync(taskFile(), theirs);
  await button(page, 'Save').click();
  await button(page.getByRole('dialog', { name: 'The file has changed' }), 'Cancel').click();
  expect(readFileSync(taskFile(), 'utf8')).toBe(theirs);
  await button(page, 'Save').click();
  await button(page, 'Overwrite').click();
  await tile('Done', 'Release notes').waitFor();
  expect(readFileSync(taskFile(), 'utf8')).toContain('My goal');
});

test('a task that cannot be read offers no form to save over it', async () => {
  writeFileSync(taskFile(), 'nodes: [');
  await editTask();
  await button(desktop.page, 'Edit file').waitFor();
  expect(await button(desktop.page, 'Save').count()).toBe(0);
});
