import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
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

/** Makes the application the handler of `scheme:` links, on systems with desktop entries. */
export async function registerLinkScheme(scheme: string, launcher: Launcher): Promise<void> {
  if (process.platform !== 'linux') return;
  const folder = join(process.env['XDG_DATA_HOME'] || join(homedir(), '.local', 'share'), 'applications');
  const file = `${scheme}-links.desktop`;
  const entry = desktopEntry(scheme, launcher);
  // Registering takes a quarter of a second, so only a change is registered.
  if ((await readFile(join(folder, file), 'utf8').catch(() => '')) === entry) return;
  await mkdir(folder, { recursive: true });
  await writeFile(join(folder, file), entry);
  await run('xdg-mime', ['default', file, `x-scheme-handler/${scheme}`]);
}
