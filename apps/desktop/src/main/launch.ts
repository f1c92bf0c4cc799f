import { join } from 'node:path';
import { CONFIG_DIR } from '@velto/shared/utils/paths';
import { APP_NAME, deepLinkOf } from './host/identity.ts';
import { APP_FOLDER } from './host/paths.ts';
import { mainLog } from './logger/index.ts';
import { startShell } from './shell/index.ts';
import { loadWindowState } from './windows/window-state.ts';

/**
 * Starts the application, or hands over to the instance that runs already. The engines take as long to load as the
 * browser to start, so they are loaded while it does.
 */
export async function launch(argv: string[]): Promise<void> {
  const shell = await startShell({
    configDir: CONFIG_DIR,
    argv,
    executable: process.env['VELTO_BROWSER'] || 'chromium',
    debugPort: process.env['VELTO_BROWSER_DEBUG_PORT'],
    launcher: { name: APP_NAME, command: [process.execPath, join(APP_FOLDER, 'src', 'main', 'index.ts')] },
    firstWindow: () => loadWindowState()?.windows[0]?.bounds,
    log: (level, message, ...values) => mainLog[level](message, ...values),
  });
  if (!shell) return mainLog.info('Another instance runs already and got the arguments');
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => void shell.quit());
  const { Application } = await import('./application.ts');
  await new Application(shell).start(deepLinkOf(argv));
}
