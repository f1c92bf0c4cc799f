/*
 * Answers questions about the page and the browser without clicking or choosing anything itself:
 * what is on it, what a script returns, what was logged, requested or downloaded. The verbs share
 * one path: parse the words, make one call on fns, turn the answer into report lines. snapshot
 * leaves that path when a page offers almost nothing to act on, and then looks for a security
 * challenge. find works on the same nodes as snapshot but ranks them by keyword.
 */
import type { SnapshotNode } from '../../browser-pane-fns.ts';
import { isNumber, oneOf, optionalNumber, required } from '../parse.ts';
import {
  formatBytes,
  formatNodeLine,
  formatPercent,
  imageOf,
  report,
  reportWithoutHint,
  shortText,
  statusBucket,
  tally,
} from '../report.ts';
import type { Verb } from '../types.ts';
import { handOverChallenge } from './challenge.ts';

/**
 * Role names are written in lower case because countActionableNodes lowers a node's role before
 * looking it up.
 */
export const ACTIONABLE_AX_ROLES: ReadonlySet<string> = new Set(
  [
    'button link textbox searchbox combobox checkbox radio switch',
    'menuitem menuitemcheckbox menuitemradio tab option slider spinbutton listbox',
  ].flatMap((line) => line.split(' ')),
);
const MAX_MATCHES = 20;
const MAX_RESULT_LENGTH = 50_000;
const SCRIPT_REFUSAL =
  'Refused: scripts may neither read nor fill a credential field (password, card number, security code, or similar), and do not run while one holds a value. Entering secrets is the user\'s job; "snapshot" and "screenshot" still show the page.';
/**
 * The keys double as the node fields that scoreOf reads, so a new key must be a text field of
 * SnapshotNode.
 */
const SCORES = { name: 3, role: 2, value: 1, description: 1 };

const countActionableNodes = (nodes: SnapshotNode[]) =>
  nodes.filter(({ role, disabled }) => ACTIONABLE_AX_ROLES.has(role.toLowerCase()) && !disabled).length;

const snapshot: Verb = async ({ fns }) => {
  const { url, title, nodes, omitted = 0 } = await fns.snapshot();
  const actionable = countActionableNodes(nodes);
  // Up to two usable elements is the mark of a page worth checking; with three or more the
  // challenge lookup is skipped altogether.
  const challenge = actionable <= 2 ? await handOverChallenge(fns) : undefined;
  if (challenge) {
    // A failed screenshot is swallowed, since the challenge report matters more than its picture.
    const shot = await fns.screenshot({ format: 'jpeg' }).catch(() => undefined);
    const result = reportWithoutHint(
      challenge.headline,
      challenge.signals,
      `URL: ${url}\n`,
      `Detected only ${actionable} actionable element(s) out of ${nodes.length} accessibility nodes.`,
      'This is consistent with a security challenge page blocking normal interaction.',
      ...challenge.advice,
    );
    // An empty buffer counts as no image, just like a failed screenshot.
    return { ...result, image: shot?.imageBuffer.length ? imageOf(shot) : undefined };
  }
  const roles = tally(
    nodes.map(({ role }) => role),
    6,
  );
  const disabled = nodes.filter((node) => node.disabled).length;
  return report(
    `URL: ${url}`,
    `Title: ${title}`,
    `Elements: ${nodes.length}${roles && ` (${roles})`}`,
    `Focused ref: ${nodes.find(({ focused }) => focused)?.ref ?? 'none'}, disabled: ${disabled}\n`,
    `Elements (${nodes.length}):`,
    ...nodes.map((node) => formatNodeLine(node)),
    omitted > 0 && `  ... and ${omitted} more elements that were left out. "find <words>" searches them, too.`,
    nodes.length === 0 &&
      '\nNo accessibility elements were detected on this view.\nThis can happen on canvas-heavy/custom UIs. Try: evaluate <js>, click-at <x> <y>, type <text>, screenshot --annotated.',
  );
};

/** 0 unless every keyword is somewhere in the node. */
function scoreOf(node: SnapshotNode, keywords: string[]): number {
  // Sums the weights of every field that each keyword hits. For "login button", a node named
  // "Login button" with the role "button" gets 3 for "login" and 3 + 2 for "button", 8 in all.
  let total = 0;
  for (const keyword of keywords) {
    // A field that the node lacks yields undefined here and so counts as no hit.
    const hits = Object.entries(SCORES).filter(([field]) =>
      node[field as keyof typeof SCORES]?.toLowerCase().includes(keyword),
    );
    // One keyword without a hit discards what the earlier ones earned, which makes the search an
    // AND over the words.
    if (hits.length === 0) return 0;
    for (const [, score] of hits) total += score;
  }
  return total;
}

const find: Verb = async ({ args, fns }) => {
  const query = required(args.join(' ').trim(), 'find requires a search query. Example: find login button');
  // The query is trimmed already, so the split gives no empty keyword at either end; an empty one
  // would match every field that is present.
  const keywords = query.toLowerCase().split(/\s+/);
  // The keywords go along with the request, and the nodes that come back are still scored here.
  const { nodes, omitted = 0 } = await fns.snapshot(keywords);
  // Counts the omitted nodes too, so that the report gives the size of the whole search and not
  // just of the list received.
  const searched = nodes.length + omitted;
  // The sort is stable: nodes with equal scores keep their order from the snapshot.
  const matches = nodes
    .map((node) => ({ node, score: scoreOf(node, keywords) }))
    .filter(({ score }) => score > 0)
    .toSorted((a, b) => b.score - a.score);
  if (matches.length === 0) {
    return report(
      `No elements found matching "${query}" (searched ${searched} elements).`,
      'Try a broader search or run "snapshot" to see all elements.',
    );
  }
  return report(
    `Found ${matches.length} element(s) matching "${query}" from ${searched} scanned elements:`,
    ...matches
      .slice(0, MAX_MATCHES)
      .map(({ node, score }) => `${formatNodeLine(node, { includeState: false })} (score=${score})`),
    matches.length > MAX_MATCHES && `  ... and ${matches.length - MAX_MATCHES} more. Narrow your search.`,
  );
};

const evaluate: Verb = async (call) => {
  const expression = required(
    call.args.join(' ').trim(),
    'evaluate requires an expression. Example: evaluate document.title',
  );
  // A refusal is checked before the value is touched, and nothing of the value reaches the report
  // then.
  const { value, isRefused } = await call.fns.runScript(expression);
  if (isRefused) return report(SCRIPT_REFUSAL);
  // Strings are shown without quotes. JSON.stringify gives undefined for undefined itself and for
  // functions, hence the fallback word.
  const text = typeof value === 'string' ? value : (JSON.stringify(value, null, 2) ?? 'undefined');
  // Zero or negative when the text fits. A text of 50,120 characters is cut at 50,000 and followed
  // by a note of 120 more.
  const rest = text.length - MAX_RESULT_LENGTH;
  return report(text.slice(0, MAX_RESULT_LENGTH), rest > 0 && `... and ${rest} more characters.`);
};

/**
 * Tells the two arguments apart by form, not by place: "error 20" and "20 error" mean the same.
 * The first number is the limit and the first other word the filter; further words are ignored.
 */
function limitAndFilter(args: string[], filters: string[], what: string) {
  const filter = args.find((word) => !isNumber(word));
  return { limit: optionalNumber(args.find(isNumber), 'limit'), filter: oneOf(filter, ['all', ...filters], what) };
}

const readConsole: Verb = async ({ args, fns }) => {
  const { limit, filter } = limitAndFilter(args, ['log', 'info', 'warn', 'error'], 'console level');
  const entries = await fns.getConsoleLogs({ limit, level: filter });
  return report(
    `Console entries (${entries.length}): ${tally(entries.map(({ level }) => level))}`.trim(),
    ...entries.map(({ level, message }) => `  [${level}] ${shortText(message, 500)}`),
  );
};

const network: Verb = async ({ args, fns }) => {
  const { limit, filter } = limitAndFilter(args, ['failed', '2xx', '3xx', '4xx', '5xx'], 'network status');
  const entries = await fns.getNetworkLogs({ limit, status: filter });
  // Goes by the ok flag rather than the status, and covers only the entries returned, which are
  // also the base of the percentage.
  const failed = entries.filter(({ ok }) => !ok).length;
  return report(
    `Requests (${entries.length}): ${tally(entries.map(({ status }) => statusBucket(status)))}`.trim(),
    `Failed: ${failed} (${formatPercent(failed, entries.length)})`,
    ...entries.map(
      ({ method, status, resourceType, url }) => `  ${method} ${status} [${resourceType}] ${shortText(url, 300)}`,
    ),
  );
};

/**
 * Sorts the words after the kind into value and timeout. "wait text Done 5000" waits for "Done"
 * with 5000 as timeout, whereas "wait text 5000" waits for the text "5000" with no timeout given.
 */
const wait: Verb = async ({ args: [first, ...rest], fns }) => {
  const kind = required(first, 'wait requires a kind. Example: wait text Done 5000');
  // The only word after "text" is the text, also when it is a number.
  const hasTimeout = kind === 'network-idle' || (rest.length > 1 && isNumber(rest.at(-1)));
  // The pop takes the timeout off the list, so it must happen before the remaining words are
  // joined into the value.
  const timeoutMs = hasTimeout ? optionalNumber(rest.pop(), 'wait timeout') : undefined;
  const { elapsedMs, detail } = await fns.waitFor({ kind, value: rest.join(' ') || undefined, timeoutMs });
  return report(`Wait succeeded (${kind}) after ${elapsedMs}ms: ${detail}`);
};

const downloads: Verb = async ({ args, fns }) => {
  const action = oneOf(args[0], ['list', 'wait'], 'downloads action');
  const entries = await fns.getDownloads({ action, timeoutMs: optionalNumber(args[1], 'downloads timeout') });
  return report(
    `Downloads (${entries.length}):`,
    ...entries.map(
      ({ state, filename, bytesReceived, savePath }) =>
        `  [${state}] ${filename} (${formatBytes(bytesReceived)})${savePath ? ` → ${savePath}` : ''}`,
    ),
  );
};

export const READING_VERBS = { snapshot, find, evaluate, console: readConsole, network, wait, downloads };
