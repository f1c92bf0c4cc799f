import type { MessageBoxSpec } from '../types.ts';
import { run } from './run.ts';

type Complete = MessageBoxSpec & Required<Pick<MessageBoxSpec, 'buttons' | 'cancelId'>>;

/** A message box of the system, for the time when no page can show one; answers the index of the pressed button. */
export async function showMessage({ title = 'Velto', message, detail, buttons, cancelId }: Complete): Promise<number> {
  const text = [message, detail].filter(Boolean).join('\n\n');
  process.stderr.write(`${text}\n`);
  const [program, ...args] = boxCommand(title, text, buttons);
  const { stdout } = await run(program!, args);
  const pressed = buttons.indexOf(stdout.trim());
  return pressed >= 0 ? pressed : cancelId;
}

function boxCommand(title: string, text: string, buttons: string[]): string[] {
  if (process.platform === 'darwin') {
    const list = buttons.map((button) => JSON.stringify(button)).join(', ');
    const dialog = `display dialog ${JSON.stringify(text)} with title ${JSON.stringify(title)} buttons {${list}}`;
    return ['osascript', '-e', `button returned of (${dialog})`];
  }
  if (process.platform === 'win32') return ['msg', '*', text];
  const extra = buttons.map((button) => `--extra-button=${button}`);
  return ['zenity', '--question', '--switch', '--no-markup', `--title=${title}`, `--text=${text}`, ...extra];
}
