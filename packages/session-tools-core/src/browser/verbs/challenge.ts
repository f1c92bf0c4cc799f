import type { BrowserPaneFns } from '../../browser-pane-fns.ts';

/** Leaves a verification page to the user, and answers the pieces of the report; nothing on any other page. */
export async function handOverChallenge(fns: BrowserPaneFns) {
  const { detected, provider, signals } = await fns.detectChallenge();
  if (!detected) return undefined;
  await fns.releaseControl();
  const isShown = await fns.hasDisplay();
  if (isShown) await fns.focusWindow();
  const advice = isShown
    ? ['Browser shown — please complete the verification check.', 'After verification, run "snapshot" to continue.']
    : ['This machine has no display, so nobody can complete the verification check here.'];
  return {
    provider,
    headline: `Security verification detected (${provider}).`,
    signals: `Signals: ${signals.join(', ')}`,
    advice,
  };
}
