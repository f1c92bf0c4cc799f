import { mkdirSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { expect, test } from 'vitest';
import { composer, draftOf, setUpDesktop } from './support/index.ts';

/** Stands in for the speech model. */
const LISTENER = `#!${process.execPath}
require('node:readline').createInterface({ input: process.stdin }).on('line', () => {
  console.log(JSON.stringify({ text: 'water the roses' }));
});`;

const env: Record<string, string> = {};
const desktop = setUpDesktop({
  env,
  prepare(home) {
    const folder = join(home.path, '.local', 'bin');
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, 'uv'), LISTENER, { mode: 0o755 });
    env.PATH = `${folder}${delimiter}${process.env.PATH}`;
  },
});

test('the microphone needs no question of the browser, and Enter ends a dictation instead of sending half of it', async () => {
  const { page } = desktop;
  await composer(page).fill('Please');
  const right = () => page.evaluate(async () => (await navigator.permissions.query({ name: 'microphone' })).state);
  await expect.poll(right).toBe('granted');
  await page.evaluate(() => {
    navigator.mediaDevices.getUserMedia = async () => {
      const audio = new AudioContext();
      const [tone, microphone] = [audio.createOscillator(), audio.createMediaStreamDestination()];
      tone.connect(microphone);
      tone.start();
      return microphone.stream;
    };
  });
  await page.getByRole('button', { name: /^Dictate/ }).click();
  await expect.poll(() => draftOf(page)).toBe('Please water the roses');
  await page.keyboard.press('Enter');
  await page.getByRole('timer').waitFor({ state: 'detached' });
  await page.getByRole('button', { name: /^Dictate/, disabled: false }).waitFor();
  expect(await draftOf(page)).toBe('Please water the roses');
});

test('the last words reach a chat that the user has left in between', async () => {
  const { page } = desktop;
  await composer(page).fill('Please');
  await page.getByRole('button', { name: /^Dictate/ }).click();
  // Before, nothing may have been heard yet.
  await page.getByRole('timer').getByText('0:01').waitFor();
  await page.keyboard.press('ControlOrMeta+,');
  await composer(page).waitFor({ state: 'detached' });
  // Without its entry, Back would load an earlier page anew.
  await page.waitForURL(/settings/);
  await page.goBack();
  await expect.poll(() => draftOf(page)).toBe('Please water the roses');
});
