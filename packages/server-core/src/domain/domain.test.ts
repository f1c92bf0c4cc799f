/*
 * Checks the path guard on a real tree of folders and links, then file names and the scoped logger
 * on plain values. The tree is built once, and before each test of the guard the home and
 * temporary folders are pointed into it. The tests that pretend another platform restore the real
 * one when they finish.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, normalize } from 'node:path';
import { stubFolder } from '@velto/test-kit/stub-folders';
import { afterAll, beforeAll, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { createScopedLogger, fitIntoFolder, sanitizeFilename, validateFilePath } from './index.ts';

const OUTSIDE = 'Access denied: file path is outside allowed directories';
const SENSITIVE = 'Access denied: cannot read sensitive files';

describe('validateFilePath', () => {
  let base: string;
  let home: string;

  beforeAll(() => {
    // The system's temporary folder can itself be a link, while the guard answers with real paths.
    // Unresolved, the expected paths would differ.
    base = realpathSync(mkdtempSync(join(tmpdir(), 'velto-guard-')));
    home = join(base, 'home');
    // "home2" begins like "home", so a comparison of bare prefixes would wrongly let it in.
    for (const folder of ['home/notes', 'home/.ssh', 'home2', 'elsewhere/data', 'tmp', 'real-project']) {
      mkdirSync(join(base, folder), { recursive: true });
    }
    writeFileSync(join(home, 'notes/a.txt'), '');
    writeFileSync(join(base, 'elsewhere/data/b.txt'), '');
    writeFileSync(join(base, 'real-project/c.txt'), '');
    // The links lead out of the home folder, to a missing file, to a sensitive folder, and from an
    // allowed folder to its real place.
    symlinkSync(join(base, 'elsewhere'), join(home, 'linked'));
    symlinkSync(join(base, 'elsewhere/missing.txt'), join(home, 'dangling'));
    symlinkSync(join(home, '.ssh'), join(home, 'keys'));
    symlinkSync(join(base, 'real-project'), join(base, 'project'));
  });
  afterAll(() => rmSync(base, { recursive: true, force: true }));
  beforeEach(() => {
    stubFolder('home', home);
    stubFolder('temporary', join(base, 'tmp'));
  });

  // An existing file comes back as its real path, a new one as the normalised path: hence
  // "real-project/c.txt" but "project/new.txt".
  it.each([
    ['~/notes/a.txt', 'home/notes/a.txt'],
    ['~/notes/../notes/new/file.txt', 'home/notes/new/file.txt'],
    ['<base>/tmp/x', 'tmp/x'],
    ['~/project/environment.txt', 'home/project/environment.txt'],
    ['~/.sshconfig', 'home/.sshconfig'],
    ['~/whatsapp-auth/a.ts', 'home/whatsapp-auth/a.ts'],
    ['<base>/project/c.txt', 'real-project/c.txt'],
    ['<base>/project/new.txt', 'project/new.txt'],
  ])('allows %s', async (given, expected) => {
    const path = given.replace('<base>', base);
    // The empty entry is dropped by the guard; normalised, it would become ".", the working
    // directory.
    expect(await validateFilePath(path, [join(base, 'project'), ''])).toBe(join(base, expected));
  });

  // "~/../x" normalises to "x", which is relative, and "~other/file" lands beside the home folder.
  // "keys/authorized_keys" doesn't exist and looks harmless, but its destination lies in ".ssh".
  it.each([
    ['notes/a.txt', 'Only absolute file paths are allowed'],
    ['~/../x', 'Only absolute file paths are allowed'],
    ['~other/file', OUTSIDE],
    ['<base>/home2/file', OUTSIDE],
    ['~/linked/data/b.txt', OUTSIDE],
    ['~/linked/new.txt', OUTSIDE],
    ['~/linked/new/deep/file.txt', OUTSIDE],
    ['~/dangling', OUTSIDE],
    ['~/keys/authorized_keys', SENSITIVE],
    ['~/.ssh/id_ed25519', SENSITIVE],
    ['~/project/.env', SENSITIVE],
    ['~/project/.env.production', SENSITIVE],
    ['~/MySecrets.txt', SENSITIVE],
    ['~/certs/server.pem', SENSITIVE],
    ['~/id.key', SENSITIVE],
    ['~/.velto/credentials.enc', SENSITIVE],
    ['~/.velto/workspaces/w/messaging/whatsapp-auth/creds.json', SENSITIVE],
  ])('refuses %s', async (given, message) => {
    await expect(validateFilePath(given.replace('<base>', base))).rejects.toThrow(message);
  });

  it('allows on macOS also the temporary folder that all users share', async () => {
    const path = '/tmp/velto-guard-chart.png';
    // The stubbed temporary folder lies elsewhere, so only the "/tmp" added for macOS can allow
    // this path.
    vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin');
    onTestFinished(() => void vi.restoreAllMocks());
    expect(await validateFilePath(path)).toBe(normalize(path));
  });

  it.skipIf(process.platform === 'win32')(
    'looks on Windows at no computer that no allowed folder lies on',
    async () => {
      // Only the first slash is doubled. Elsewhere that is the same file, but on Windows it names
      // a share, with the first folder as the computer.
      const share = join(base, 'home/notes/a.txt').replace('/', '//');
      expect(await validateFilePath(share)).toBe(join(home, 'notes/a.txt'));
      vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
      onTestFinished(() => void vi.restoreAllMocks());
      await expect(validateFilePath(share)).rejects.toThrow(OUTSIDE);
      // An allowed folder on that same computer lifts the refusal, and the file is then found
      // inside the home folder.
      expect(await validateFilePath(share, [`\\\\${base.split('/')[1]}\\projects`])).toBe(join(home, 'notes/a.txt'));
    },
  );
});

// The limit is 200 bytes, not characters: 65 characters of 3 bytes and ".pdf" make 199, and one
// more would make 202. The extension survives the cut.
it.each([
  ['a/b\\c.txt', 'a_b_c.txt'],
  ['..report..pdf..', 'report.pdf'],
  ['...', 'unnamed'],
  ['  \t', 'unnamed'],
  ['a\0b\u001f<x>', 'ab_x_'],
  ['x'.repeat(300), 'x'.repeat(200)],
  [`${'報告'.repeat(40)}.pdf`, `${'報告'.repeat(32)}報.pdf`],
])('sanitizeFilename makes %j %j', (name, expected) => {
  expect(sanitizeFilename(name)).toBe(expected);
});

it('leaves no path too long for the programs of Windows', () => {
  const [folder, name] = ['f'.repeat(120), `${'n'.repeat(190)}.docx`];
  expect(fitIntoFolder(name, folder, 'linux')).toBe(name);
  // 125 letters and ".docx" make 130, which with the folder's 120 comes to 250.
  expect(fitIntoFolder(name, folder, 'win32')).toBe(`${'n'.repeat(125)}.docx`);
});

it('puts the scope before the values of every line', () => {
  const info = vi.fn();
  const base = { info, warn: vi.fn(), error: vi.fn(), debug: vi.fn() };
  createScopedLogger(base, 'search').info('found', 3);
  expect(info).toHaveBeenCalledWith('[search]', 'found', 3);
});
