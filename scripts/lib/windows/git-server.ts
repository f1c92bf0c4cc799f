import { spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { json } from 'node:stream/consumers';
import type { WindowsComputer } from './computer.ts';

interface GitCall {
  words: string[];
  cwd: string;
  env: Record<string, string>;
  input: string;
}

/** Runs git on Linux for the programs under wine, which has none. `git.mjs` stands in its place there. */
export async function serveGit({ project, env: { WINEPREFIX = '' } }: WindowsComputer): Promise<void> {
  const drive = join(WINEPREFIX, 'drive_c');
  const toLinux = (word: string) =>
    word.replace(/(?<=^|=)([cz]):([\\/][^]*)/i, (_word, letter: string, path: string) =>
      join(/c/i.test(letter) ? drive : '/', path.replaceAll('\\', '/')),
    );
  // As git writes paths on Windows.
  const toWindows = (output: string) => output.replaceAll(drive, 'C:');
  const server = createServer(async (request, response) => {
    const { words, cwd, env, input } = (await json(request)) as GitCall;
    const variables = Object.entries(env).map(([name, value]) => [name, toLinux(value)]);
    const { status, stdout, stderr } = spawnSync('git', words.map(toLinux), {
      cwd: toLinux(cwd),
      env: { PATH: process.env.PATH, ...Object.fromEntries(variables) },
      input,
      encoding: 'utf8',
    });
    response.end(JSON.stringify({ status, stdout: toWindows(stdout), stderr: toWindows(stderr) }));
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  server.unref();
  writeFileSync(join(project, 'git-port.txt'), String((server.address() as AddressInfo).port));
}
