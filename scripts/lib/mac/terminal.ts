/**
 * A terminal window in which somebody types "npm start" into zsh, and Ctrl+C when this process is told to end. It
 * closes when the shell is ready for the next command.
 */
import { spawn } from '@lydell/node-pty';

const PROMPT = 'ready> ';

const terminal = spawn('zsh', ['-i'], { cols: 500, env: { ...process.env, NODE_OPTIONS: process.env.MAC_OPTIONS } });
const lines = ['npm start\r', 'exit\r'];
let output = '';
terminal.onData((text) => {
  process.stdout.write(text);
  output += text;
  if (!output.includes(PROMPT)) return;
  output = '';
  terminal.write(lines.shift() ?? '');
});
terminal.onExit(() => process.exit());
process.once('SIGTERM', () => {
  terminal.write('\x03');
  // Whoever has to say it again closes the window.
  process.once('SIGTERM', () => process.exit(1));
});
