import { run } from './run.ts';

/** The program reads `\074` as "<", and the desktop reads the body as markup, with links and pictures. */
export const toLiteralBody = (body: string): string =>
  body.replaceAll('\\', '\\\\').replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');

/** Shows a notification through the system; false when the system has no program for it. */
export async function notifyWithSystem(title: string, body: string, onClick: () => void): Promise<boolean> {
  if (process.platform !== 'linux') return false;
  const { code, stdout } = await run('notify-send', [
    '--app-name=Velto',
    '--action=default=Open',
    '--wait',
    '--',
    title,
    toLiteralBody(body),
  ]);
  if (stdout.trim() === 'default') onClick();
  return code === 0;
}
