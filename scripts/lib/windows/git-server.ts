/*
 * Compiles git.c into a git.exe on wine's drive and answers calls on a local TCP port by running
 * git on Linux. Each connection carries one call: it is read to its end, its Windows paths become
 * Linux ones, and status, output and errors go back together. The port is written to a file on
 * that drive.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { createServer, type AddressInfo } from 'node:net';
import { join } from 'node:path';
import type { WindowsComputer } from './computer.ts';

/** Runs git on Linux for the programs under wine, which has none: there `git.c` stands in its place. */
export async function serveGit({ env: { WINEPREFIX = '' } }: WindowsComputer): Promise<void> {
  const drive = join(WINEPREFIX, 'drive_c');
  const program = join(drive, 'windows/git.exe');
  const source = join(import.meta.dirname, 'git.c');
  execFileSync('x86_64-w64-mingw32-gcc', ['-o', program, source, '-lws2_32', '-lshell32']);
  // The caller ends its side to mark the end of the request; allowHalfOpen keeps the other side
  // open for the answer.
  const server = createServer({ allowHalfOpen: true }, async (socket) => {
    const parts: Buffer[] = [];
    socket.on('data', (part) => parts.push(part));
    await once(socket, 'end');
    const { words, cwd, env, input } = readCall(Buffer.concat(parts), drive);
    // Without a folder to start in there is no output.
    const { status, stdout, stderr } = spawnSync('git', words, { cwd, env, input, encoding: 'latin1' });
    // latin1 turns each byte into one character and back, so binary output survives the replacing
    // of paths.
    const [output, errors] = [stdout, stderr].map((text) => toWindows(text ?? '', drive)) as [Buffer, Buffer];
    // Two 32-bit little-endian numbers, the status and the output's length; the errors are what
    // follows the output. Without a status it sends 1.
    const head = Buffer.alloc(8);
    head.writeInt32LE(status ?? 1);
    head.writeInt32LE(output.length, 4);
    socket.end(Buffer.concat([head, output, errors]));
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  // Lets the process end while the server still listens.
  server.unref();
  writeFileSync(join(drive, 'windows/git-port.txt'), String((server.address() as AddressInfo).port));
}

/**
 * A call is a count, that many words, the folder and the variables, parted by NUL, then two NULs
 * and the input. With 2, "status", "-s", "C:\a" and the variables, splice(2) takes the folder and
 * all after it and leaves the two words.
 */
function readCall(bytes: Buffer, drive: string) {
  // An empty word also makes two NULs in a row, so the search starts only at USERPROFILE, behind
  // the words.
  const end = bytes.indexOf('\0\0', bytes.indexOf('\0USERPROFILE='));
  const [count, ...texts] = bytes.toString('utf8', 0, end).split('\0');
  const [cwd = '', ...variables] = texts.splice(Number(count)).map((text) => toLinux(text, drive));
  const own = variables.filter((text) => /^(?:GIT_|USERPROFILE=)/.test(text));
  const env = Object.fromEntries(own.map((text) => text.replace('USERPROFILE', 'HOME').split(/=(.*)/s)));
  return {
    words: texts.map((text) => toLinux(text, drive)),
    cwd,
    env: { PATH: process.env.PATH, HOME: drive, ...env } as NodeJS.ProcessEnv,
    input: bytes.subarray(end + 2),
  };
}

/**
 * C:\a\b becomes /a/b below the drive and Z:\tmp becomes /tmp, at the start of a text or after an
 * equals sign, as in --file=C:\a.
 */
const toLinux = (text: string, drive: string): string =>
  text.replace(/(?<=^|=)([cz]):([\\/].*)/is, (_path, letter: string, path: string) =>
    join(/c/i.test(letter) ? drive : '/', path.replaceAll('\\', '/')),
  );

/** As git writes paths there. */
const toWindows = (output: string, drive: string): Buffer =>
  Buffer.from(output.replaceAll(Buffer.from(drive).toString('latin1'), 'C:'), 'latin1');
