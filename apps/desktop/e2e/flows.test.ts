import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { setUpDesktop } from './support/index.ts';

const desktop = setUpDesktop();

const button = (name: string) => desktop.page.getByRole('button', { name, exact: true });
const entry = (name: string) => desktop.page.getByRole('navigation').getByRole('button', { name });
const dialog = () => desktop.page.getByRole('dialog');
const step = (name: string) => desktop.page.getByRole('listitem', { name });

test('a flow is built, run with a parameter, and read while it streams', async () => {
  const { page } = desktop;
  await page.getByRole('button', { name: /^Experience level/ }).click();
  await page.getByRole('menuitemradio').last().click();
  await entry('Flows').click();
  await button('New flow').first().click();
  await page.getByLabel('Name this flow').fill('Weekly report');
  expect(await button('Save').isDisabled()).toBe(true);
  await page.locator('[contenteditable=true]').fill('Collect the news');
  await button('Add step').click();
  await page.locator('[contenteditable=true]').nth(1).fill('Write it up');
  // Leaving the page loses nothing.
  await entry('Automations').click();
  await entry('Flows').click();
  await button('New flow').first().click();
  await page.getByText('After Step 1').waitFor();
  await button('Save').click();
  await button('Run').waitFor();

  const [workspace] = await page.evaluate<{ rootPath: string }[]>('desktopAPI.getWorkspaces()');
  const file = join(workspace!.rootPath, 'flows/weekly-report/flow.yaml');
  writeFileSync(
    file,
    `${readFileSync(file, 'utf8').replace('the news', '${params.week}')}params: [{ name: week, required: true }]\n`,
  );
  await page.getByText('week → —').waitFor();
  desktop.answer({ text: 'Three things happened.' }, { text: 'The report begins and never ends', stallAfter: 4 });
  await button('Run').click();
  await dialog().getByLabel('week').fill('W31');
  await dialog().getByRole('button', { name: 'Run' }).click();
  await step('Step 1').getByText('Three things happened.').waitFor();
  await step('Step 2').getByText('The report').waitFor();
  await step('Step 1').getByRole('button', { name: 'Read the transcript' }).click();
  await dialog().getByText('Collect W31').waitFor();
  await dialog().getByRole('button', { name: 'Close' }).click();
  await button('Stop').click();
  await button('Run again').waitFor();
});

test('a schedule for it is made, tested, and shows in its history', async () => {
  const { page } = desktop;
  await entry('Automations').click();
  await button('Add automation').first().click();
  await page.getByRole('menuitem', { name: 'Run a flow automatically' }).click();
  await dialog().getByRole('textbox').first().fill('W32');
  await dialog().getByLabel('Hour').fill('75');
  expect(await button('Create').isDisabled()).toBe(true);
  await button('Monthly on 1st').click();
  await button('Create').click();
  await page.getByRole('option', { name: 'Monthly on day 1 at 00:00' }).click();
  await button('Run test').click();
  await page.getByText('Test passed').waitFor();
  await button('Open run').first().click();
  await page.getByText('W32').waitFor();
  await button('Run again').waitFor();
});
