// Programs compile hundreds of modules when they start, and what they compiled is kept only when they end. Tests start
// them side by side, and would compile the same modules for minutes.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { makeTestHome } from '@velto/test-kit/test-home';

/** Both end at once: one has nobody to talk to, the other no token. */
const PROGRAMS = ['pi-agent-server/src/index.js', 'server-core/src/main.js'];

const home = makeTestHome();
const run = (program: string) =>
  once(
    spawn(process.execPath, [join(import.meta.dirname, '../../packages', program)], { env: home.env, stdio: 'ignore' }),
    'exit',
  );
await Promise.all(PROGRAMS.map(run));
home.dispose();
