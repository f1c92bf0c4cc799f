import { dirname } from 'node:path';
import { pathToFileURL } from 'node:url';
import { withoutAttachments } from '@velto/shared/utils/network/url-safety';
import { run } from './run.ts';

/** Opens a link or a path with the program that the system has for it; answers the system's error text, or "". */
export async function openWithSystem(wanted: string): Promise<string> {
  const target = withoutAttachments(wanted);
  const [program, ...args] = {
    darwin: ['open', target],
    win32: ['rundll32', 'url.dll,FileProtocolHandler', target],
  }[process.platform as string] ?? ['xdg-open', target];
  const { code, stderr } = await run(program!, args);
  return code === 0 ? '' : stderr.trim() || `Nothing on this system opens ${target}`;
}

/** Shows a file selected in its folder; where no file manager can do that, the folder alone. */
export async function showInFolder(path: string): Promise<void> {
  if (process.platform === 'darwin') return void (await run('open', ['-R', path]));
  if (process.platform === 'win32') return void (await run('explorer', [`/select,${path}`]));
  const bus = ['call', '--session', '--dest', 'org.freedesktop.FileManager1'];
  const shown = await run('gdbus', [
    ...bus,
    '--object-path=/org/freedesktop/FileManager1',
    '--method=org.freedesktop.FileManager1.ShowItems',
    JSON.stringify([pathToFileURL(path).href]),
    '',
  ]);
  if (shown.code !== 0) await openWithSystem(dirname(path));
}
