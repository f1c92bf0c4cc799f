/*
 * Shows a message by trying the platform's dialog programs in turn and maps the printed label back
 * to a button's index. `boxCommands` gives the candidates in order of preference, and
 * `showMessage` moves on when `run` answers a null code.
 */
import type { MessageBoxSpec } from '../types.ts';
import { toLiteralBody } from './notify.ts';
import { run } from './run.ts';

type Complete = MessageBoxSpec & Required<Pick<MessageBoxSpec, 'buttons' | 'cancelId'>>;

/** A message box of the system, for the time when no page can show one; answers the index of the pressed button. */
export async function showMessage({ title = 'Velto', message, detail, buttons, cancelId }: Complete): Promise<number> {
  const text = [message, detail].filter(Boolean).join('\n\n');
  // Written first, so that the text can be read even where no program starts.
  process.stderr.write(`${text}\n`);
  for (const [program, ...args] of boxCommands(title, text, buttons)) {
    const { code, stdout } = await run(program, args);
    // The program isn't installed.
    if (code === null) continue;
    // With the buttons "Retry" and "Quit", the output "Quit\n" gives 1. Output that matches no
    // label, such as none at all, counts as cancelled.
    const pressed = buttons.indexOf(stdout.trim());
    return pressed >= 0 ? pressed : cancelId;
  }
  return cancelId;
}

function boxCommands(title: string, text: string, buttons: string[]): [program: string, ...args: string[]][] {
  if (process.platform === 'darwin') {
    const list = buttons.map((button) => JSON.stringify(button)).join(', ');
    const dialog = `display dialog ${JSON.stringify(text)} with title ${JSON.stringify(title)} buttons {${list}}`;
    return [['osascript', '-e', `button returned of (${dialog})`]];
  }
  if (process.platform === 'win32') {
    // Each of these ends a text there.
    const [quotedText, quotedTitle] = [text, title].map((part) => `'${part.replace(/['‘’‚‛]/g, '$&$&')}'`);
    const box = `[System.Windows.Forms.MessageBox]::Show(${quotedText}, ${quotedTitle})`;
    return [
      ['msg', '*', text],
      // The home editions have no "msg".
      ['powershell', '-NoProfile', '-Command', `Add-Type -AssemblyName System.Windows.Forms; ${box}`],
    ];
  }
  // `--switch` drops the question's own buttons, so these are what the user sees, and zenity
  // prints the label of the pressed one.
  const extra = buttons.map((button) => `--extra-button=${button}`);
  // A kdialog menu takes pairs of tag and label and prints the chosen tag; the same text for both
  // makes it print the label.
  const choice = buttons.length > 1 ? ['--menu', text, ...buttons.flatMap((button) => [button, button])] : undefined;
  return [
    ['zenity', '--question', '--switch', '--no-markup', `--title=${title}`, `--text=${text}`, ...extra],
    ['kdialog', '--title', title, ...(choice ?? ['--msgbox', text])],
    ['notify-send', '--app-name=Velto', '--', title, toLiteralBody(text)],
  ];
}
