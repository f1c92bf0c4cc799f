import type { OpenDialogSpec } from '../types.ts';
import { run } from './run.ts';

type Chooser = [program: string, ...args: string[]];

function choosers({ title = '', defaultPath = '', properties = [] }: OpenDialogSpec): Chooser[] {
  const multiple = properties.includes('multiSelections');
  if (process.platform === 'darwin') {
    const prompt = title ? ` with prompt ${JSON.stringify(title)}` : '';
    return [['osascript', '-e', `POSIX path of (choose folder${prompt})`]];
  }
  if (process.platform === 'win32') {
    const script =
      'Add-Type -AssemblyName System.Windows.Forms; $d = New-Object System.Windows.Forms.FolderBrowserDialog; ' +
      "if ($d.ShowDialog() -ne 'OK') { exit 1 }; " +
      // As text it would be written in the code page of the console, which lacks many letters.
      '$b = [Text.Encoding]::UTF8.GetBytes($d.SelectedPath); [Console]::OpenStandardOutput().Write($b, 0, $b.Length)';
    return [['powershell', '-NoProfile', '-STA', '-Command', script]];
  }
  const folder = defaultPath && !defaultPath.endsWith('/') ? `${defaultPath}/` : defaultPath;
  const zenity: Chooser = ['zenity', '--file-selection', '--directory', '--separator=\n', `--title=${title}`];
  if (folder) zenity.push(`--filename=${folder}`);
  if (multiple) zenity.push('--multiple');
  const kdialog: Chooser = ['kdialog', '--title', title, '--getexistingdirectory', folder || '.'];
  const isKde = process.env['XDG_CURRENT_DESKTOP']?.includes('KDE');
  return isKde ? [kdialog, zenity] : [zenity, kdialog];
}

/** macOS names folders with a slash at their end, and a workspace would be stored under such a path. */
const withoutEnd = (path: string) => path.replace(/(?<=[^/])\/+$/, '');

/** The folders that the user chose in a dialog of the system; null when the system has no such dialog. */
export async function chooseFolders(spec: OpenDialogSpec): Promise<string[] | null> {
  for (const [program, ...args] of choosers(spec)) {
    const { code, stdout } = await run(program, args);
    if (code === 0) return stdout.split('\n').filter(Boolean).map(withoutEnd);
    // Both tools end with 1 when the user cancels; anything else means that they can't show a dialog here.
    if (code === 1) return [];
  }
  return null;
}
