/*
 * Takes one canvas from its first chat to being left again. The first test makes the chat, the
 * connected block and the frame on which the later ones work, so they depend on the order, and on
 * answers such as 'Porto, for its bridges.' that an earlier run has left. Actions go through the
 * page; results are read from the cards or, by way of `stored`, from the canvas that the app hands
 * out. An answer of the model has to be queued before the key or click that asks for it.
 */
import type { AirCanvas } from '@velto/shared/air/spec';
import type { Locator } from 'playwright-core';
import { expect, test } from 'vitest';
import { setUpDesktop } from './support/index.ts';

const desktop = setUpDesktop();

const air = () => desktop.page.locator('#air');
const plane = () => air().getByRole('application', { name: 'Canvas' });
const chat = () => air().locator('[data-air-node="chat"]');
const block = () => air().locator('[data-air-node="block"]');
const frame = () => air().locator('[data-air-frame]');
/**
 * Exact, or 'Run' would also match a longer name that holds it.
 */
const button = (name: string, within: Locator = air()) => within.getByRole('button', { name, exact: true });
const press = (key: string) => desktop.page.keyboard.press(key);

const stored = () =>
  desktop.page.evaluate<AirCanvas>(`(async () => {
    const [{ id }] = await desktopAPI.getWorkspaces();
    const [canvas] = await desktopAPI.listAirCanvases(id);
    return desktopAPI.getAirCanvas(id, canvas.id);
  })()`);

async function openCanvas() {
  // The key means nothing until the window has started.
  await expect.poll(() => press('Control+e').then(() => air().count())).toBe(1);
  // The count above says only that `#air` exists, and not that the plane on which the tests act is
  // drawn.
  await plane().waitFor();
}

/**
 * Does not click: it waits until the editor has taken the focus by itself. `insertText` sends the
 * text as one input without key events, so no letter can act as a shortcut.
 */
async function write(node: Locator, text: string) {
  await node.locator('.cm-content:focus').waitFor();
  await desktop.page.keyboard.insertText(text);
}

/** Hovering waits until the view has come to rest. */
async function drag(handle: Locator, dx: number, dy: number) {
  await handle.hover();
  // Measured only after the hover, when the card no longer moves. The pointer then stands in the
  // middle of the handle, so the move covers exactly `dx` and `dy`.
  const { x, y, width, height } = (await handle.boundingBox())!;
  await desktop.page.mouse.down();
  await desktop.page.mouse.move(x + width / 2 + dx, y + height / 2 + dy, { steps: 6 });
  await desktop.page.mouse.up();
}

test('a newcomer asks in a chat, connects a second step that uses the answer, and frames both', async () => {
  await openCanvas();
  await button('New chat').first().click();
  desktop.answer({ text: 'Lisbon, for its light.' });
  const mode = chat().getByRole('button', { name: /^Permission mode/ });
  const first = await mode.textContent();
  await write(chat(), 'Name a city');
  await press('Shift+Tab');
  await expect.poll(() => mode.textContent()).not.toBe(first);
  await chat().locator('.cm-content:focus').waitFor();
  // The open text menu must not swallow the Enter that follows: the answer comes only if the
  // question was sent.
  await chat().getByRole('textbox').click({ button: 'right' });
  await desktop.page.locator('[data-text-menu]').waitFor();
  await press('Enter');
  await chat().getByText('Lisbon, for its light.').waitFor();
  await button('Stop').waitFor({ state: 'detached' });

  // A right click in a menu is not one on the canvas below it.
  await mode.click();
  const choice = desktop.page.getByRole('menuitemradio', { name: /^Execute/ });
  await choice.click({ button: 'right' });
  expect(await choice.count()).toBe(1);
  await press('Escape');

  // Escape means what was opened last, and not the chat below it.
  await button('Connectors').click();
  await air().locator('[data-air-panel]').waitFor();
  await press('Escape');
  await air().locator('[data-air-panel]').waitFor({ state: 'detached' });

  // Dropped on empty canvas, the end of the line becomes a new block whose field has the focus,
  // which `write` relies on.
  await drag(air().locator('.air-port'), 90, 0);
  await write(block(), 'Plan a day there');
  desktop.answer({ text: 'Tram 28, then the river.' });
  await press('Enter');
  await block().getByText('Tram 28, then the river.').waitFor();
  await button('Stop').waitFor({ state: 'detached' });
  const asked = desktop.model.requests.map(({ body }) => JSON.stringify(body));
  // One single request has to hold both the prompt of the block and the answer of the chat, which
  // shows that the answer went along the connection.
  expect(asked.some((body) => body.includes('Plan a day there') && body.includes('Lisbon, for its light.'))).toBe(true);
  await block().getByTitle('Edit').click();
  expect(await block().getByRole('textbox').textContent()).toBe('Plan a day there');
  await press('Escape');

  await press('Control+a');
  await button('Frame').click();
  await button('Show everything').click();
  // An array has to match in length here, so `[{}]` stands for exactly one entry, and the frame
  // has to hold two ids.
  await expect
    .poll(stored)
    .toMatchObject({ edges: [{}], groups: [{}], frames: [{ blockIds: [{}, {}].map(() => expect.any(String)) }] });
});

test('a drag is one step of undo, and what is binned comes back with its answer', async () => {
  const placeOfBlock = async () => (await stored()).blocks[1]?.y;
  const before = (await placeOfBlock())!;
  // Both handles have to move the block: its own header, and the label of the frame around it. The
  // drag consists of six moves, so one Control+z leading back to `before` shows that they were
  // stored as one step.
  for (const handle of [block().locator('header'), frame().locator('[data-air-frame-label] > span')]) {
    // Puts the focus into a text field first, so that the undo works only if the drag has taken
    // the keys from it.
    await chat().getByRole('textbox').focus();
    await drag(handle, 0, 90);
    await expect.poll(placeOfBlock).toBeGreaterThan(before + 50);
    await press('Control+z');
    await expect.poll(placeOfBlock).toBe(before);
  }

  await block().locator('header').click();
  await press('Control+d');
  await expect.poll(async () => (await stored()).blocks.length).toBe(3);
  await press('Control+z');
  await expect.poll(async () => (await stored()).blocks.length).toBe(2);

  // The keys then mean the copy, and not the card whose menu made it.
  await button('More', block()).click();
  await desktop.page.getByRole('menuitem', { name: 'Duplicate' }).click();
  await air().locator('[data-air-plane]:focus').waitFor();
  await press('Delete');
  // Deleting sets `deletedAt` and leaves the entry in the list, so the number of blocks would not
  // show it.
  await expect.poll(async () => (await stored()).blocks[2]?.deletedAt).toBeGreaterThan(0);
  for (const _ of ['the deletion', 'the copy']) await press('Control+z');
  await expect.poll(async () => (await stored()).blocks.length).toBe(2);
  await button('Show everything').click();

  await block().locator('header').click();
  await press('Delete');
  await block().waitFor({ state: 'detached' });
  await button('Bin').click();
  await desktop.page.getByRole('button', { name: 'Restore' }).click();
  await press('Escape');
  await block().getByText('Tram 28, then the river.').waitFor();
  await desktop.page.getByRole('dialog').waitFor({ state: 'detached' });
});

test('a schedule goes with its frame, and comes back when that is undone', async () => {
  const { page } = desktop;
  const [workspace] = await page.evaluate<{ id: string }[]>('desktopAPI.getWorkspaces()');
  // No file and no entry both read as an empty list.
  const schedules = () =>
    page.evaluate<object[]>(
      `desktopAPI.getAutomations('${workspace!.id}').then((file) => file?.automations.SchedulerTick ?? [])`,
    );
  const choose = async (name: string) => {
    await button('More', frame()).click();
    await page.getByRole('menuitem', { name }).click();
  };
  await choose('Schedule…');
  await page.getByPlaceholder('0 9 * * 1-5').fill('0 9 29 2 *');
  await press('Enter');
  await page.getByText('Schedule saved').waitFor();
  const [schedule] = await schedules();

  await choose('Remove the frame');
  await expect.poll(schedules).toEqual([]);
  await page.getByRole('menu').waitFor({ state: 'detached' });
  await press('Control+z');
  // Compares the whole object, so the undo has to bring back the same schedule and not a similar
  // new one.
  await expect.poll(schedules).toEqual([schedule]);
});

test('a frame runs on while its window is away, and all is there again', async () => {
  const { page } = desktop;
  // Counts only requests that offer tools, and leaves out those that come without.
  const timesAsked = () =>
    desktop.model.requests.filter(({ body }) => (body.tools as unknown[] | undefined)?.length).length;
  const before = timesAsked();
  // The delay of a second leaves time to reload the page while the first step is still at work, so
  // that the run has to go on without the page that started it.
  desktop.answer({ text: 'Porto, for its bridges.', delay: 1000 }, { text: 'Cross all six.' });
  await button('Run', frame()).dblclick();
  await expect.poll(timesAsked).toBeGreaterThan(before);
  await page.reload();
  await chat().getByText('Porto, for its bridges.').waitFor();
  await block().getByText('Cross all six.').waitFor();
  await button('Run', frame()).waitFor();

  await desktop.restart('kill');
  await openCanvas();
  await block().getByText('Cross all six.').waitFor();
  expect(await frame().count()).toBe(1);
});

test('a block asks for permission on its card, and is stopped where it was started', async () => {
  // The second answer stalls, so that the block is still at work when Stop is clicked.
  desktop.answer(
    { tools: [{ name: 'Bash', input: { command: 'touch made-by-a-block' } }] },
    { text: 'It is made, and more follows', stallAfter: 4 },
  );
  await button('Run', block()).dblclick();
  await block().getByText('Needs you').waitFor();
  const { y: toolbar } = (await air().getByRole('toolbar', { name: 'Canvas' }).boundingBox())!;
  const lowerEdge = async () => {
    const request = (await block().locator('[data-asks]').boundingBox())!;
    return request.y + request.height;
  };
  // Nothing scrolls here by hand: the view has to bring the whole request above the toolbar by
  // itself.
  await expect.poll(lowerEdge).toBeLessThan(toolbar);
  await block()
    .getByRole('button', { name: /^Allow/ })
    .first()
    .click();
  await block().getByText('It is made').waitFor();
  await button('Stop', block()).click();
  await expect.poll(async () => (await stored()).blocks[1]?.status).toBe('idle');
});

test('a field that a menu has opened takes the words that follow, and the cards keep their keys beside a button', async () => {
  const { page } = desktop;
  const choose = async (node: Locator, name: string) => {
    await button('More', node).first().click();
    await page.getByRole('menuitem', { name }).click();
  };
  await button('Show everything').click();
  await choose(frame(), 'Rename');
  await page.keyboard.type('The trip');
  await press('Enter');
  await frame().getByText('The trip').waitFor();
  const before = (await stored()).blocks.length;
  await choose(block(), 'Connect a new block');
  await page.keyboard.type('Then pack');
  await expect.poll(async () => (await stored()).blocks[before]?.prompt).toBe('Then pack');
  expect((await stored()).blocks).toHaveLength(before + 1);
  await press('Escape');
  await button('Show everything').click();
  await press('Control+a');
  await air()
    .getByText(/\d selected/)
    .waitFor();
  await button('Clear the selection').click();
  // Each poll undoes one more step, as the new block and the words in it may take several; it
  // stops as soon as the number is back.
  const countAfterUndo = async () => {
    await press('Control+z');
    return (await stored()).blocks.length;
  };
  await expect.poll(countAfterUndo).toBe(before);
});

test('the keyboard finds and enters a chat in a narrow window, and Escape leaves one thing at a time', async () => {
  const { page } = desktop;
  await page.emulateMedia({ colorScheme: 'dark' });
  await page.setViewportSize({ width: 380, height: 700 });
  await press('Control+f');
  await page.keyboard.type('bridges');
  await air().getByText('1 found').waitFor();
  await press('Enter');
  await press('Tab');
  await press('Enter');
  desktop.answer({ text: 'In spring.' });
  await write(chat(), 'When?');
  await press('Enter');
  await chat().getByText('In spring.').waitFor();
  await expect.poll(async () => (await chat().boundingBox())?.width).toBeCloseTo(360, 0);

  // The panels beneath the canvas are inert while it is open; the canvas itself must not become so
  // when Escape is pressed once too often.
  expect(await page.locator('[inert] [data-panel-role]').count()).toBeGreaterThan(0);
  await press('Escape');
  await air().locator('[data-air-plane]:focus').waitFor();
  await press('Escape');
  expect(await air().getAttribute('inert')).toBeNull();
  await button('Chats on this canvas').click();
  await air().locator('[data-air-panel]').waitFor();
  await press('Control+n');
  await air().locator('[data-air-panel]').waitFor({ state: 'detached' });
  await expect.poll(async () => (await stored()).groups?.length).toBe(2);
  expect(await air().getAttribute('inert')).toBeNull();
  await page.evaluate(`dispatchEvent(new CustomEvent('velto-agent-navigate', { detail: { route: 'allSessions' } }))`);
  await air().waitFor({ state: 'detached' });
});
