import { spawn, type SpawnOptions } from 'node:child_process';
import { dirname } from 'node:path';
import { pathToFileURL } from 'node:url';
import { withoutAttachments } from '@velto/shared/utils/network/url-safety';
import { say } from '@velto/shared/i18n/say';
import { run } from './run.ts';

/** An opener that finds no program says so at once. Others run the program themselves, as long as the user needs it. */
const PATIENCE_MS = 5000;

/** What it starts outlives us, so it must not hang on our pipes or end with our group of processes. */
function hasOpened(opener: string, args: string[], options: SpawnOptions = {}): Promise<boolean> {
  return new Promise((resolve) => {
    // Not hidden on Windows, where the opener passes that on to what it opens.
    const child = spawn(opener, args, { ...options, detached: true, stdio: 'ignore' });
    const timer = setTimeout(resolve, PATIENCE_MS, true);
    const settle = (isOpen: boolean) => {
      clearTimeout(timer);
      resolve(isOpen);
    };
    child.once('error', () => settle(false));
    child.once('exit', (code) => settle(code === 0));
    child.unref();
  });
}

/** Opens a link or a path with the program that the system has for it; answers what went wrong, or "". */
export async function openWithSystem(wanted: string): Promise<string> {
  const target = withoutAttachments(wanted);
  const [program, ...args] = {
    darwin: ['open', target],
    win32: ['rundll32', 'url.dll,FileProtocolHandler', target],
  }[process.platform as string] ?? ['xdg-open', target];
  return (await hasOpened(program!, args)) ? '' : say('engine.open.noProgram', { target }).words;
}

/** Shows a file selected in its folder; where no file manager can do that, the folder alone. */
export async function showInFolder(path: string): Promise<void> {
  if (process.platform === 'darwin') return void (await run('open', ['-R', path]));
  if (process.platform === 'win32') {
    // Quoted as a whole, as Node would do it at a blank, it opens the documents instead.
    return void (await hasOpened('explorer', [`/select,"${path}"`], { windowsVerbatimArguments: true }));
  }
  const bus = ['call', '--session', '--dest', 'org.freedesktop.FileManager1'];
  const shown = await run('gdbus', [
    ...bus,
    '--object-path=/org/freedesktop/FileManager1',
    '--method=org.freedesktop.FileManager1.ShowItems',
    JSON.stringify([pathToFileURL(path).href]),
    '',
  ]);
  const error = shown.code === 0 ? '' : await openWithSystem(dirname(path));
  if (error) throw new Error(error);
}
