/*
 * Builds the results that verbs return and formats the values in them: sizes, percentages, counts,
 * page nodes and windows. Verbs hand their lines to report, which joins those that apply and asks
 * for the release hint, while reportWithoutHint does the same without it. The formatters are pure
 * and keep no state.
 */
import type {
  BrowserLifecycleResult,
  BrowserScreenshot,
  BrowserWindowInfo,
  Press,
  SnapshotNode,
} from '../browser-pane-fns.ts';
import type { BrowserCommandResult } from './types.ts';

/**
 * False and undefined allow lines written as "condition && text". The condition must not be an
 * empty string, since that would stay as a blank line.
 */
type Line = string | false | undefined;

/** Lines that don't apply are left out; empty ones stay. */
export const report = (...lines: Line[]): BrowserCommandResult => ({
  output: lines.filter((line) => typeof line === 'string').join('\n'),
  appendReleaseHint: true,
});

/**
 * The flag has to follow the spread, or the true from report would win.
 */
export const reportWithoutHint = (...lines: Line[]): BrowserCommandResult => ({
  ...report(...lines),
  appendReleaseHint: false,
});

/**
 * The size counts the raw bytes, not the base64 text, which is about a third longer.
 */
export const imageOf = ({ imageBuffer, imageFormat }: BrowserScreenshot): BrowserCommandResult['image'] => ({
  data: Buffer.from(imageBuffer).toString('base64'),
  mimeType: imageFormat === 'jpeg' ? 'image/jpeg' : 'image/png',
  sizeBytes: imageBuffer.length,
});

/**
 * Compared with undefined, so that a dialog with an empty question is still reported.
 */
export const pressNotes = ({ isSimulated, refusedQuestion }: Press): Line[] => [
  refusedQuestion !== undefined &&
    `The page asked "${shortText(refusedQuestion)}" and was told no. Only the user can agree, by pressing it in the browser window.`,
  isSimulated &&
    'The window is not in front, so the pointer was simulated. If the page ignored it, "open --foreground" gives real clicks.',
];

export function formatNodeLine(node: SnapshotNode, { includeState = true } = {}): string {
  const marks = includeState ? (['focused', 'checked', 'disabled'] as const).filter((mark) => node[mark]) : [];
  return [
    `  ${node.ref} [${node.role}] "${node.name}"`,
    node.value ? ` value="${node.value}"` : '',
    ...marks.map((mark) => ` (${mark})`),
    node.description ? ` — ${node.description}` : '',
  ].join('');
}

/**
 * The ellipsis counts towards the limit: 200 characters become 159 and the ellipsis, 160 in all.
 */
export function shortText(text: string, max = 160): string {
  const plain = text.replace(/\s+/g, ' ').trim();
  return plain.length > max ? `${plain.slice(0, max - 1)}…` : plain;
}

/**
 * One decimal is shown below 10 of a larger unit: 1536 gives "1.5 KB", 15360 gives "15 KB" and 500
 * gives "500 B". Zero, negative and non-finite input gives "0 B".
 */
export function formatBytes(bytes: number): string {
  if (!Number.isFinite(bytes) || bytes <= 0) return '0 B';
  const units = ['B', 'KB', 'MB', 'GB'];
  let value = bytes;
  let unit = 0;
  // Stops at the last unit, so very large sizes stay in GB.
  for (; value >= 1024 && unit < units.length - 1; unit++) value /= 1024;
  return `${value.toFixed(value >= 10 || unit === 0 ? 0 : 1)} ${units[unit]}`;
}

/**
 * An unusable or zero denominator gives "0.0%" instead of NaN or Infinity.
 */
export function formatPercent(numerator: number, denominator: number): string {
  const isKnown = Number.isFinite(numerator) && Number.isFinite(denominator) && denominator > 0;
  return `${(isKnown ? (numerator / denominator) * 100 : 0).toFixed(1)}%`;
}

/**
 * 404 gives "4xx"; 0 and 101 give "other".
 */
export const statusBucket = (status: number): string =>
  status >= 200 && status < 600 ? `${Math.floor(status / 100)}xx` : 'other';

/** "link:12, button:3", the most frequent first. */
export function tally(names: string[], max = Infinity): string {
  // The sort is stable, so names that are equally frequent keep the order in which they first
  // appeared.
  const groups = [...Map.groupBy(names, (name) => name)].toSorted(([, a], [, b]) => b.length - a.length);
  return groups
    .slice(0, max)
    .map(([name, all]) => `${name}:${all.length}`)
    .join(', ');
}

export function summarizeWindows(windows: BrowserWindowInfo[]): string {
  // Counts truthy fields, so a window is locked as soon as it has a non-empty session id.
  const count = (field: keyof BrowserWindowInfo) => windows.filter((window) => window[field]).length;
  return `total=${windows.length}, visible=${count('isVisible')}, locked=${count('boundSessionId')}, overlays=${count('agentControlActive')}`;
}

export function formatLifecycleResultLine(result: BrowserLifecycleResult): string {
  const { action, reason, requestedInstanceId: requested, resolvedInstanceId = 'none', affectedIds } = result;
  if (action === 'noop') {
    const parts = [
      'No window state changed.',
      reason && `Reason: ${reason}`,
      requested && `Requested window: ${requested}`,
    ];
    return parts.filter(Boolean).join(' ');
  }
  const line = `Action: ${action}, resolved=${resolvedInstanceId}, affected=[${affectedIds.join(', ') || 'none'}]`;
  return requested ? `${line}, requested=${requested}` : line;
}

/**
 * The elements are evaluated from left to right, so the clock is read again only after the work is
 * done. A failure passes through without a time.
 */
export async function timed<T>(work: () => Promise<T>): Promise<[result: T, elapsedMs: number]> {
  const began = Date.now();
  return [await work(), Date.now() - began];
}
