import { setImmediate as nextTurn } from 'node:timers/promises';
import { endProcess } from '@velto/shared/utils/end-process';
import { ChromiumShell, type ChromiumShellOptions } from './chromium/chromium-shell.ts';
import { askWithBox } from './chromium/dialogs.ts';
import type { Claim } from './claim.ts';
import type { MessageBoxSpec, Shell } from './types.ts';

export type * from './types.ts';

/** For a start that fails before there is a shell. */
export const messageBox = (spec: MessageBoxSpec): Promise<number> => askWithBox(undefined, spec);

/** Takes over the browser that was started with the claim. */
export async function startShell(
  claim: Claim,
  options: Pick<ChromiumShellOptions, 'launcher' | 'log'>,
): Promise<Shell> {
  if (!claim.visible) console.log('No display found: the windows run in an invisible browser.');
  const exit = () => {
    claim.forgetDebugPort();
    void endProcess();
  };
  const shell = new ChromiumShell({ ...claim, ...options, exit });
  claim.onSecondInstance((argv) => shell.secondInstance(argv));
  shell.takeOver(claim.earlyBrowser);
  // The caller goes on to load the application, and until that is done this thread could tell the browser nothing.
  await nextTurn();
  return shell;
}
