import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { onEndSignal } from '@velto/server-core/platform/end-signals';
import { surviveUncaughtErrors } from '@velto/server-core/platform/process-errors';
import { endProcess } from '@velto/shared/utils/end-process';
import { loadShellEnv } from './environment/shell-env.ts';
import { setUpTools } from './environment/tools.ts';
import { errorReports } from './errors/error-reports.ts';
import { takeFirstSteps } from './first-steps.ts';
import { APP_NAME, deepLinkOf } from './host/identity.ts';
import { APP_FOLDER, isPackaged, PROJECT_ROOT } from './host/paths.ts';
import { mainLog } from './logger/index.ts';
import { confirmStart, startCommand } from './release/index.ts';
import type { Claim } from './shell/claim.ts';
import { messageBox, startShell } from './shell/index.ts';

/**
 * Starts the application, or hands over to the instance that runs already. The engines take as long to load as the
 * browser to start, so they are loaded while it does. Without `claimed`, the first steps are still to be taken.
 */
export async function launch(argv: string[], claimed?: Promise<Claim | null>): Promise<void> {
  surviveUncaughtErrors(mainLog, (error) => void errorReports.capture(error, { errorSource: 'process' }));
  // Before anything that looks for a program.
  loadShellEnv();
  setUpTools({ base: APP_FOLDER, appRoot: isPackaged ? PROJECT_ROOT : process.cwd(), isPackaged });
  let claim: Claim | null;
  try {
    claim = await (claimed ?? takeFirstSteps(argv));
  } catch (error) {
    await tellFailedStart(error, messageBox);
    return endProcess(1);
  }
  if (!claim) {
    confirmStart();
    return mainLog.info('Another instance runs already and got the arguments');
  }
  const shell = await startShell(claim, {
    launcher: {
      name: APP_NAME,
      command: startCommand(),
      folder: process.cwd(),
      env: givenVariables('VELTO_BROWSER', 'VELTO_CONFIG_DIR', 'VELTO_APP_NAME', 'VELTO_DEEPLINK_SCHEME'),
      icon: join(APP_FOLDER, 'resources', 'icon.svg'),
    },
    log: (level, message, ...values) => mainLog[level](message, ...values),
  });
  onEndSignal(() => void shell.quit());
  try {
    // In parts: the browser asks this thread for the window's page meanwhile.
    await import('@velto/server-core/engines/session-manager');
    await nextTurn();
    const { Application } = await import('./application.ts');
    await new Application(shell, claim.pageOrigin).start(deepLinkOf(argv));
  } catch (error) {
    await tellFailedStart(error, (spec) => shell.messageBox(spec));
    process.exitCode = 1;
    await shell.quit();
  }
}

/** The box says it to the user, and on the terminal too; the log keeps where it came from. */
async function tellFailedStart(error: unknown, show: typeof messageBox): Promise<void> {
  mainLog.info('The application could not start:', error);
  const { hydrateLanguage } = await import('./host/language.ts');
  hydrateLanguage();
  const { describeFailure } = await import('@velto/shared/i18n/engine-text');
  await show({ type: 'error', message: describeFailure(error) ?? String(error) });
}

function givenVariables(...names: string[]): Record<string, string> {
  return Object.fromEntries(names.flatMap((name) => (process.env[name] ? [[name, process.env[name]]] : [])));
}
