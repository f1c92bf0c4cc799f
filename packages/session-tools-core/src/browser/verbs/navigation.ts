/*
 * Runs the browser commands that may put another page in the window and reports what came of them.
 * Each verb acts through fns and reads the page metrics afterwards; navigate and click also read
 * them beforehand, so that the two URLs can be compared. Those two then ask handOverChallenge
 * about the page they ended on, and a challenge found there replaces the usual report with its
 * headline, signals and advice.
 */
import { guardRiskyClick, guardSignedIn } from '../guards.ts';
import { describeActive, getPageMetrics } from '../page-metrics.ts';
import { oneOf, optionalNumber, required } from '../parse.ts';
import { pressNotes, report, reportWithoutHint, timed } from '../report.ts';
import type { Verb } from '../types.ts';
import { handOverChallenge } from './challenge.ts';

const navigate: Verb = async ({ args, fns }) => {
  const address = required(args.join(' ').trim(), 'navigate requires a URL. Example: navigate https://example.com');
  const before = await getPageMetrics(fns);
  const [{ url, title }, elapsed] = await timed(() => fns.navigate(address));
  const after = await getPageMetrics(fns);
  // The query names no start time, so the count may include failures from before this navigation.
  const failed = await fns.getNetworkLogs({ limit: 200, status: 'failed' });
  const challenge = await handOverChallenge(fns);
  if (challenge)
    return reportWithoutHint(challenge.headline, challenge.signals, `URL: ${url}`, '', ...challenge.advice);
  return report(
    `Navigated to: ${url}`,
    `Title: ${title}`,
    `Elapsed: ${elapsed}ms`,
    `URL changed: ${before ? before.url !== url : 'unknown'}`,
    `Recent failed requests: ${failed.length}`,
    after && `Viewport: ${after.viewportWidth}x${after.viewportHeight}, scroll=(${after.scrollX}, ${after.scrollY})`,
  );
};

const click: Verb = async (call) => {
  const { args, fns } = call;
  const ref = required(args[0], 'click requires a ref. Example: click @e1');
  const waitFor = oneOf(args[1], ['none', 'navigation', 'network-idle'], 'click waitFor');
  const timeoutMs = optionalNumber(args[2], 'click timeout');
  // The second guard runs only if the first gives null or undefined. Both must come before the
  // press, because a stop is returned in its place.
  const stop = (await guardSignedIn(call)) ?? (await guardRiskyClick(call, ref));
  if (stop) return stop;
  const before = await getPageMetrics(fns);
  const [press, elapsed] = await timed(() => fns.click(ref, { waitFor, timeoutMs }));
  // Both look at the page as the click left it, so neither may start before the click has settled.
  const [after, challenge] = await Promise.all([getPageMetrics(fns), handOverChallenge(fns)]);
  // Reads false as well when either metrics reading is missing.
  const changed = `URL changed: ${Boolean(before && after && before.url !== after.url)}`;
  if (challenge) {
    const headline = `Clicked element ${ref} — security challenge detected (${challenge.provider}).`;
    return reportWithoutHint(headline, changed, challenge.signals, '', ...challenge.advice);
  }
  return report(
    `Clicked element ${ref}${waitFor ? ` (waitFor=${waitFor})` : ''}`,
    `Elapsed: ${elapsed}ms`,
    changed,
    `Active element: ${describeActive(after)}`,
    before && after && `Scroll Y: ${Math.round(before.scrollY)} → ${Math.round(after.scrollY)}`,
    ...pressNotes(press),
  );
};

/**
 * Builds a verb for one direction. Calling through fns[operation] keeps fns as the receiver of the
 * method.
 */
const stepInHistory =
  (operation: 'goBack' | 'goForward', headline: string): Verb =>
  async ({ fns }) => {
    await fns[operation]();
    const after = await getPageMetrics(fns);
    return report(headline, after && `URL: ${after.url}\nTitle: ${after.title}`);
  };

/** After each of these the page may be another one, so they end a batch. */
export const NAVIGATION_VERBS = {
  navigate,
  click,
  back: stepInHistory('goBack', 'Navigated back'),
  forward: stepInHistory('goForward', 'Navigated forward'),
};
