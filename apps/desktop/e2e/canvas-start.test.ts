import { ON_CANVAS } from '@velto/test-kit/application';
import { expect, test } from 'vitest';
import { button, composer, draftOf, loadSlowly, said, setUpDesktop, turnEnded } from './support/index.ts';

const desktop = setUpDesktop({ connected: false, internet: true, env: ON_CANVAS });
const canvas = () => desktop.page.locator('#air');
const dialog = () => desktop.page.getByRole('dialog');
const choose = (name: string) => desktop.page.getByRole('menuitem', { name, exact: true }).click();
const canvasPill = (name: string) => button(canvas(), `Canvases: ${name}`);

test('from an empty home to a first answer on the canvas', async () => {
  const { page } = desktop;
  await button(page, 'Get started').click();
  await page.getByRole('button', { name: /^API key/ }).click();
  await page.getByLabel('API key', { exact: true }).fill('sk-ant-api03-right');
  await page.keyboard.press('Enter');
  await page.getByRole('heading', { name: 'You’re all set' }).waitFor();
  await page.keyboard.press('Enter');

  await button(canvas(), 'New chat').first().click();
  desktop.answer({ text: 'Take the night train.' });
  await canvas().getByRole('textbox', { name: 'Message' }).fill('How do I get to Lisbon?');
  await page.keyboard.press('Enter');
  await canvas().getByText('Take the night train.').waitFor();
  expect(await button(canvas(), 'Close the canvas').count()).toBe(0);
});

test('what is written while the canvas loads goes on in the chat that fills it', async () => {
  const { page } = desktop;
  const load = await loadSlowly(page);
  await page.keyboard.type('And back');
  await load();
  await page.keyboard.type('?');
  await expect.poll(() => draftOf(page)).toBe('And back?');
  await composer(page).fill('');
});

test('the run log leads to a chat', async () => {
  await button(canvas(), 'Run log').click();
  await dialog()
    .getByRole('row', { name: /Lisbon.*Done/ })
    .click();
  await dialog().waitFor({ state: 'detached' });
});

test('a panel that cannot be shown leaves the canvas as it was', async () => {
  const { page } = desktop;
  await page.route('**/AirCatalogPanel*', (route) => route.abort());
  await button(canvas(), 'Connectors').click();
  await button(page.getByRole('dialog', { name: 'Something went wrong' }), 'Close').click();
  await canvas().getByText('Take the night train.').waitFor();
  await page.unroute('**/AirCatalogPanel*');
  await page.reload();
});

test('the assistant answers, and still knows the conversation and the next words after a reload', async () => {
  const assistant = canvas().getByRole('region', { name: 'Assistant' });
  await button(canvas(), 'Assistant').click();
  desktop.answer({ text: 'One chat, about a trip.' });
  await assistant.getByRole('textbox', { name: 'Message' }).fill('What lies here?');
  await desktop.page.keyboard.press('Enter');
  await assistant.getByText('One chat, about a trip.').waitFor();
  await assistant.getByRole('textbox', { name: 'Message' }).fill('And then');
  await desktop.page.reload();
  await button(canvas(), 'Assistant').click();
  await assistant.getByText('What lies here?').waitFor();
  await assistant.getByText('And then').waitFor();
  await button(assistant, 'Close').click();
});

test('a canvas is deleted, and its chat moves to another', async () => {
  const { page } = desktop;
  await page.evaluate(`(async () => desktopAPI.createAirCanvas(await desktopAPI.getWindowWorkspace(), 'Trips'))()`);
  await canvasPill('Untitled').click();
  await button(page, 'Delete canvas').click();
  await page.getByLabel('Where its chats and blocks go').click();
  await page.getByRole('option', { name: 'Move them to “Trips”' }).click();
  await button(page, 'Delete').click();
  await canvasPill('Trips').waitFor();
  await canvas().getByText('Take the night train.').waitFor();
});

test('a chat becomes a colleague, who answers once when called into another chat', async () => {
  const { page } = desktop;
  await button(canvas(), 'More').first().click();
  await choose('Make a colleague of it');
  await dialog().getByLabel('Name').fill('Ada');
  await dialog().getByLabel('Role').fill('Plans trips');
  await button(dialog(), 'Make colleague').click();
  await page.getByText('Ada has joined your colleagues').waitFor();

  await button(canvas(), 'Velto menu').click();
  await choose('Colleagues');
  await page.getByRole('option', { name: /Ada/ }).click();
  await page.getByRole('textbox', { name: 'Instructions' }).fill('Never fly.');
  await page.getByRole('textbox', { name: 'Role' }).click();
  await expect
    .poll(() => page.evaluate('(async () => desktopAPI.listColleagues(await desktopAPI.getWindowWorkspace()))()'))
    .toMatchObject([{ instructions: 'Never fly.' }]);

  await page.keyboard.press('ControlOrMeta+n');
  await composer(page).pressSequentially('@Ad');
  await page.getByRole('option', { name: /Ada.*Colleague/ }).click();
  const before = desktop.model.requests.length;
  desktop.answer({ text: 'By train, of course.' });
  await composer(page).pressSequentially('and to Rome?');
  await page.keyboard.press('Enter');
  await said(page, 'By train, of course.').waitFor();
  await turnEnded(page);
  const briefed = desktop.model.requests
    .slice(before)
    .filter(({ body }) => JSON.stringify(body).includes('Never fly.'));
  expect(briefed).toHaveLength(1);
});

test('classic mode lets the canvas be closed, and windows start in the shell', async () => {
  const { page } = desktop;
  await button(page, 'Canvas').first().click();
  await button(canvas(), 'Settings').click();
  await dialog().getByRole('switch', { name: 'Classic mode' }).click();
  await button(dialog(), 'Close').click();
  await button(canvas(), 'Close the canvas').waitFor();
  await page.evaluate('desktopAPI.menuNewWindow()');
  const second = await desktop.app.window(1);
  await composer(second).waitFor();
  expect(await second.locator('#air').count()).toBe(0);
});
