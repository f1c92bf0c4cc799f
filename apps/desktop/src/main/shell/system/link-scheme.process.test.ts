/*
 * Starts a small program through the link starter and checks what reached it. The program writes
 * its last argument, working folder and one variable to `heard.json`, which `isHeard` waits for.
 * One test runs the starter script directly, the other lets Windows find it through the registry.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { registerLinkScheme, starterScript } from './link-scheme.ts';

const SCHEME = 'velto-test';
const LINK = `${SCHEME}://chat/a?b=%20&c=d`;
/**
 * The file name is relative, so the file lands in `folder` only if the starter set the working
 * folder.
 */
const PROGRAM = `
const heard = { link: process.argv.at(-1), folder: process.cwd(), home: process.env.VELTO_CONFIG_DIR };
require('node:fs').writeFileSync('heard.json', JSON.stringify(heard));`;

let folder: string;
let launcher: Parameters<typeof registerLinkScheme>[1];

beforeEach(() => {
  const place = mkdtempSync(join(tmpdir(), 'velto-links-'));
  // The blank, the apostrophe and the umlaut have to survive each quoting on the way.
  folder = join(place, "Jörg's project");
  mkdirSync(folder);
  writeFileSync(join(folder, 'program.cjs'), PROGRAM);
  const command = [process.execPath, join(folder, 'program.cjs')];
  launcher = { name: 'Velto Test', command, folder, env: { VELTO_CONFIG_DIR: 'C:\\new' } };
  return () => rmSync(place, { recursive: true, maxRetries: 5, retryDelay: 100 });
});

/**
 * The starter doesn't wait for the program, so the file may be missing or incomplete at first.
 */
const isHeard = () =>
  vi.waitFor(
    () =>
      expect(JSON.parse(readFileSync(join(folder, 'heard.json'), 'utf8'))).toEqual({
        link: LINK,
        folder,
        home: 'C:\\new',
      }),
    { timeout: 60_000 },
  );

it('starts the application in its folder and environment', async () => {
  const script = join(folder, 'links.cjs');
  writeFileSync(script, starterScript(launcher));
  execFileSync(process.execPath, [script, LINK], { cwd: tmpdir() });
  await isHeard();
});

it.runIf(process.platform === 'win32')('opens links once Windows knows of it', async () => {
  onTestFinished(() => void execFileSync('reg', ['delete', `HKCU\\Software\\Classes\\${SCHEME}`, '/f']));
  vi.stubEnv('LOCALAPPDATA', folder);
  await registerLinkScheme(SCHEME, launcher);
  execFileSync('rundll32', ['url.dll,FileProtocolHandler', LINK]);
  await isHeard();
});
