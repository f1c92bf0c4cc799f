/*
 * Runs the advice with a shell that notes each question and restart in one list, and takes its
 * answers from another: first later, then restart.
 */
import { mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { adviseRestartAfterUpdate } from './restart-advice.ts';

test('a further start offers a restart once the files of the application are other ones', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'velto-built-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  // Only the second file is written. The first has no time, before or after, which must count as
  // unchanged.
  const files = ['launch.json', 'index.html'].map((name) => join(folder, name));
  writeFileSync(files[1]!, 'the page');
  const [LATER, RESTART] = [0, 1];
  const answers = [LATER, RESTART];
  const done: string[] = [];
  const advise = adviseRestartAfterUpdate(
    {
      messageBox: async ({ message }) => {
        done.push(message);
        return answers.shift()!;
      },
      relaunch: async () => void done.push('restarted'),
    },
    files,
  );

  await advise();
  expect(done).toEqual([]);
  // Sets the file's time to one second after the epoch, so it surely differs from the one
  // remembered.
  utimesSync(files[1]!, 1, 1);
  // The second call comes while the first question is still open, and must not ask again.
  await Promise.all([advise(), advise()]);
  const [question] = done;
  expect(done).toEqual([question]);
  await advise();
  expect(done).toEqual([question, question, 'restarted']);
});
