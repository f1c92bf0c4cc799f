import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { button, setUpDesktop } from './support/index.ts';

const desktop = setUpDesktop();

const NEVER_ENDS = { text: 'This begins and never ends', stallAfter: 1 };

const column = (name: string) => desktop.page.getByRole('region', { name, exact: true });
const tile = (name: string) => desktop.page.getByRole('article', { name, exact: true });
const latestRun = () => desktop.page.getByRole('group', { name: 'Latest run' });

async function call<T>(method: string, ...args: unknown[]): Promise<T> {
  const [workspace] = await desktop.page.evaluate<{ id: string }[]>('desktopAPI.getWorkspaces()');
  return desktop.page.evaluate<T>(`desktopAPI.${method}(...${JSON.stringify([workspace!.id, ...args])})`);
}

async function startTask(id: string, node: object): Promise<void> {
  const nodes = [{ id: 'only', prompt: 'Do it', ...node }];
  await call('createTask', { yaml: JSON.stringify({ id, title: id, goal: 'A goal', nodes }) });
  await button(tile(id), 'Run').click();
  await button(tile(id), id).click();
}

test("a project's own columns take tiles, and the filter goes with its project", async () => {
  const { page } = desktop;
  await page.getByRole('button', { name: /^Experience level/ }).click();
  await page.getByRole('menuitemradio').last().click();
  const project = await call<{ slug: string }>('createProject', { name: 'Garden' });
  await button(page, 'Show the board').click();
  await button(page, 'All projects').click();
  await page.getByRole('menuitemcheckbox', { name: 'Garden' }).click();
  await page.keyboard.press('Escape');
  await button(page, 'Add column').click();
  await column('New column').getByTitle('Edit column').click();
  await page.getByRole('textbox', { name: 'Name' }).fill('Review');
  await page.getByRole('dialog').getByText('Needs review').click();
  await column('Review').waitFor();
  await page.keyboard.press('Escape');
  await button(page, 'New task').click();
  await page.keyboard.type('Weed\n');
  await button(tile('Weed'), 'More').click();
  await page.getByRole('menuitem', { name: 'Move to' }).press('Enter');
  await page.getByRole('menuitem', { name: 'Review', exact: true }).press('Enter');
  await button(column('Review'), 'Change status: Needs review').waitFor();
  await call('deleteProject', project.slug);
  await button(page, 'All projects').waitFor();
  await tile('Weed').waitFor();
});

test('a step that waits for approval is marked on the board instead of run again, and fails its run when rejected', async () => {
  const { page } = desktop;
  await startTask('gated', { approval: true });
  await button(page, 'Reject').waitFor();
  await button(page.getByRole('dialog'), 'Close').click();
  const mark = tile('gated').getByLabel('Waiting for your answer');
  await mark.waitFor();
  expect(await button(tile('gated'), 'Run').count()).toBe(0);
  await button(tile('gated'), 'gated').click();
  await button(page, 'Reject').click();
  await latestRun().getByText('Failed').waitFor();
  await button(page.getByRole('dialog'), 'Close').click();
  await mark.waitFor({ state: 'detached' });
});

test('a step that has to be done again says why it asks for approval once more', async () => {
  const { page } = desktop;
  desktop.answer({ text: 'Written.' }, { text: 'VERDICT: FAIL — The date is missing' });
  await startTask('checked', { approval: true });
  await button(page, 'Approve').click();
  await page.getByRole('dialog').getByText('The date is missing').waitFor();
  desktop.answer({ text: 'Written, with its date.' }, { text: 'VERDICT: PASS' });
  await button(page, 'Approve').click();
  await latestRun().getByText('Done').waitFor();
  await button(page.getByRole('dialog'), 'Close').click();
});

test("a step's plan waits on the board until it is approved there", async () => {
  const { page, home } = desktop;
  const planPath = join(home.path, 'plan.md');
  writeFileSync(planPath, '# Plan\n\n1. First the ledger\n2. Then the cellar');
  desktop.answer(
    { tools: [{ name: 'mcp__session__SubmitPlan', input: { planPath } }] },
    { text: 'The ledger is done.' },
    { text: 'VERDICT: PASS' },
  );
  await startTask('planned', {});
  await page.getByText('First the ledger').waitFor();
  await page.getByRole('dialog').getByLabel('Waiting for your answer').waitFor();
  await button(page, 'Approve').click();
  await latestRun().getByText('Done').waitFor();
  await button(page.getByRole('dialog'), 'Close').click();
  await tile('planned').getByText('1/1').waitFor();
});

test('what was added to a task that is done runs alone, and not all of it again', async () => {
  const { page } = desktop;
  desktop.answer({ text: 'The only one is done' }, { text: 'VERDICT: PASS' }, { text: 'Sent.' });
  await startTask('extended', {});
  await latestRun().getByText('Done').waitFor();
  await button(page.getByRole('dialog'), 'Close').click();
  await button(tile('extended'), 'Add subtask').click();
  await page.keyboard.type('Send it\n');
  await tile('extended').getByText('1/2').waitFor();
  await button(tile('extended'), 'Run').click();
  await tile('extended').getByText('2/2').waitFor();
  expect(await call('getTaskResults', 'extended')).toMatchObject({ runIds: [expect.any(String)] });
});

test('a run that a crash has cut off goes on from the board, and is not begun anew', async () => {
  // The crash can come before the second step has asked the model.
  desktop.answer({ text: 'The first is done' }, NEVER_ENDS, NEVER_ENDS);
  const nodes = ['first', 'second'].map((id) => ({ id, prompt: `Do the ${id}` }));
  await call('createTask', {
    yaml: JSON.stringify({ id: 'cut', title: 'cut', goal: 'A goal', max_parallel: 1, nodes }),
  });
  await button(tile('cut'), 'Run').click();
  await tile('cut').getByText('1/2').waitFor();
  await desktop.restart('kill');
  await button(tile('cut'), 'Run').click();
  await button(latestRun(), 'Resume').click();
  await button(latestRun(), 'Stop').click();
  await button(latestRun(), 'Run again').waitFor();
  const nodesAfter = [{ id: 'first', state: 'done' }, { id: 'second' }];
  expect(await call('getTaskResults', 'cut')).toMatchObject({ runIds: [expect.any(String)], nodes: nodesAfter });
  await button(desktop.page.getByRole('dialog'), 'Close').click();
});

test('a run is paused, resumed and stopped', async () => {
  desktop.answer(NEVER_ENDS);
  await startTask('long', {});
  await button(latestRun(), 'Pause').click();
  await button(latestRun(), 'Resume').click();
  await button(latestRun(), 'Pause').waitFor();
  await button(latestRun(), 'Stop').click();
  await button(latestRun(), 'Run again').waitFor();
  await button(desktop.page.getByRole('dialog'), 'Close').click();
  await tile('long').getByText('0/1').waitFor();
});

test.each([
  ['safe', 'Ask to Edit'],
  ['allow-all', 'Execute'],
])('where new chats begin in mode %s, a new task begins in "%s"', async (mode, name) => {
  await call('updateWorkspaceSetting', 'permissionMode', mode);
  await button(desktop.page, 'Plan a task').click();
  await desktop.page.getByRole('main').getByRole('combobox', { name: 'Permissions' }).getByText(name).waitFor();
  await button(desktop.page, 'Cancel').click();
});
