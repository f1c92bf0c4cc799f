/*
 * Deletes the folder under a running program and checks that the next start brings back the setup
 * file with the same text, both when the folder is missing and when it exists again but empty.
 */
import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { dirname } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { removeTemporaryFolder, startInTemporaryFolder } from './temporary-folder.ts';

it.each(['gone', 'made anew by a running agent'])(
  "keeps the user's aliases from commands after the system has cleared the folder, which is %s",
  async (state) => {
    onTestFinished(removeTemporaryFolder);
    const readSetup = () => startInTemporaryFolder((env) => ({ path: env.CLAUDE_ENV_FILE!, text: readSetupFile(env) }));
    const before = readSetup();
    expect(before.text).toContain('unalias');
    rmSync(dirname(before.path), { recursive: true });
    if (state !== 'gone') mkdirSync(dirname(before.path));
    // Only the texts are compared, since a missing folder is replaced by one with a new random
    // name.
    expect(readSetup().text).toBe(before.text);
  },
);

const readSetupFile = (env: Record<string, string>) => readFileSync(env.CLAUDE_ENV_FILE!, 'utf8');
