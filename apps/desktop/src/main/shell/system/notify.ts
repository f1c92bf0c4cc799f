import { run } from './run.ts';

/** Shows a notification through the system; false when the system has no program for it. */
export async function notifyWithSystem(title: string, body: string, onClick: () => void): Promise<boolean> {
  if (process.platform !== 'linux') return false;
  const { code, stdout } = await run('notify-send', [
    '--app-name=Velto',
    '--action=default=Open',
    '--wait',
    '--',
    title,
    body,
  ]);
  if (stdout.trim() === 'default') onClick();
  return code === 0;
}
