import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { run } from './run.ts';

export interface Launcher {
  name: string;
  /** Program and arguments that start the application. */
  command: string[];
  /** The working folder that the program expects. */
  folder: string;
  /** What the program needs in its environment when the desktop starts it. */
  env: Record<string, string>;
  icon?: string;
}

/** A desktop entry that starts the application with the link as its argument. */
export function desktopEntry(scheme: string, { name, command, folder, env, icon }: Launcher): string {
  const variables = Object.entries(env).map(([key, value]) => `${key}=${value}`);
  const exec = [...['env', ...variables, ...command].map(quoteExec), '%u'].join(' ');
  return [
    '[Desktop Entry]',
    'Type=Application',
    `Name=${name}`,
    `Exec=${exec}`,
    `Path=${folder}`,
    ...(icon ? [`Icon=${icon}`] : []),
    'Terminal=false',
    'StartupWMClass=velto',
    'Categories=Development;',
    `MimeType=x-scheme-handler/${scheme};`,
    '',
  ].join('\n');
}

/** Quoting of the desktop entry format: its own escapes inside quotes, and "%" doubled. */
function quoteExec(word: string): string {
  const escaped = word.replace(/["`$\\]/g, String.raw`\$&`).replaceAll('%', '%%');
  return `"${escaped.replaceAll('\\', '\\\\')}"`;
}

/**
 * The registry can name a program, but no folder or environment for it. The link comes from anywhere, so no shell may
 * read it.
 */
export function starterScript({ command, folder, env }: Omit<Launcher, 'name'>): string {
  return [
    "const { spawn } = require('node:child_process');",
    `const [program, ...words] = ${JSON.stringify(command)};`,
    `const env = { ...process.env, ...${JSON.stringify(env)} };`,
    `const options = { cwd: ${JSON.stringify(folder)}, env, detached: true, stdio: 'ignore', windowsHide: true };`,
    'spawn(program, [...words, ...process.argv.slice(2)], options).unref();',
    '',
  ].join('\n');
}

/** Makes the application the handler of `scheme:` links, on Linux and Windows. */
export async function registerLinkScheme(scheme: string, launcher: Launcher): Promise<void> {
  if (process.platform === 'linux') await registerEntry(scheme, launcher);
  if (process.platform === 'win32') await registerProgram(scheme, launcher);
}

async function registerEntry(scheme: string, launcher: Launcher): Promise<void> {
  const folder = join(process.env['XDG_DATA_HOME'] || join(homedir(), '.local', 'share'), 'applications');
  const file = `${scheme}-links.desktop`;
  if (!(await writeChange(join(folder, file), desktopEntry(scheme, launcher)))) return;
  await run('xdg-mime', ['default', file, `x-scheme-handler/${scheme}`]);
}

async function registerProgram(scheme: string, launcher: Launcher): Promise<void> {
  const folder = process.env['LOCALAPPDATA'] || join(homedir(), 'AppData', 'Local');
  const file = join(folder, launcher.name, `${scheme}-links.cjs`);
  if (!(await writeChange(file, starterScript(launcher)))) return;
  const key = `HKCU\\Software\\Classes\\${scheme}`;
  const command = [launcher.command[0], file, '%1'].map((word) => `"${word}"`).join(' ');
  await run('reg', ['add', key, '/ve', '/d', `URL:${launcher.name}`, '/f']);
  await run('reg', ['add', key, '/v', 'URL Protocol', '/d', '', '/f']);
  await run('reg', ['add', `${key}\\shell\\open\\command`, '/ve', '/d', command, '/f']);
}

/** Registering takes a quarter of a second, so only a change is registered. */
async function writeChange(file: string, text: string): Promise<boolean> {
  if ((await readFile(file, 'utf8').catch(() => '')) === text) return false;
  await mkdir(dirname(file), { recursive: true });
  await writeFile(file, text);
  return true;
}
