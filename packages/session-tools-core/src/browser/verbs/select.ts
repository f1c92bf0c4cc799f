/*
 * Chooses an option in a list and then checks that the page shows it. The command is parsed first,
 * then two guards may stop it, and only after that is the option set through selectOption.
 * verifySelectResult polls snapshots until the choice or the asserted texts turn up or time runs
 * out. A failed check ends in a warning within the report, not in an error, because the choice has
 * been made by then.
 */
import { setTimeout as delay } from 'node:timers/promises';
import type { BrowserPaneFns, SnapshotNode } from '../../browser-pane-fns.ts';
import { guardCredentialField, guardRiskyChoice } from '../guards.ts';
import { optionalNumber, required } from '../parse.ts';
import { report } from '../report.ts';
import type { Verb } from '../types.ts';

const POLL_MS = 120;
const USAGE = 'select requires ref and value. Example: select @e3 optionValue';
/**
 * The keys are also the list of known flags: parseSelectCommand treats a word as a flag exactly
 * when it finds a complaint for it.
 */
const FLAG_COMPLAINTS = new Map([
  ['--assert-text', 'select --assert-text requires a value. Example: select @e3 CNAME --assert-text Target'],
  ['--assert-value', 'select --assert-value requires a value. Example: select @e3 CNAME --assert-value CNAME'],
  ['--timeout', 'select --timeout requires milliseconds. Example: select @e3 CNAME --timeout 3000'],
]);

function parseSelectCommand([first, ...rest]: string[]) {
  const ref = required(first, USAGE);
  const flags = new Map<string, string>();
  const words: string[] = [];
  for (let word = rest.shift(); word !== undefined; word = rest.shift()) {
    const complaint = FLAG_COMPLAINTS.get(word);
    // Takes the next word whatever it is, even another flag. A repeated flag keeps its last value.
    if (complaint) flags.set(word, required(rest.shift(), complaint));
    else words.push(word);
  }
  return {
    ref,
    timeoutMs: Math.max(100, optionalNumber(flags.get('--timeout'), 'select timeout') ?? 2000),
    value: required(words.join(' ').trim(), USAGE),
    assertText: flags.get('--assert-text'),
    assertValue: flags.get('--assert-value'),
  };
}

/**
 * A blank needle never matches; without this check it would be found in any text.
 */
function includesNormalized(haystack: string | undefined, needle: string): boolean {
  const wanted = needle.trim().toLowerCase();
  return Boolean(wanted && haystack?.toLowerCase().includes(wanted));
}

/**
 * A missing text counts as shown, so an assertion that was not made cannot fail.
 */
const isShown = (nodes: SnapshotNode[], text: string | undefined) =>
  !text ||
  nodes.some((node) => [node.name, node.value, node.description].some((field) => includesNormalized(field, text)));

/** Waits until the page shows the choice, or what was to follow from it. */
async function verifySelectResult(fns: BrowserPaneFns, request: ReturnType<typeof parseSelectCommand>, text: string) {
  const { ref, assertText, assertValue, timeoutMs } = request;
  // The list itself may stand further down on a long page than a whole snapshot reaches.
  const words = assertText || assertValue ? [] : [text.trim().toLowerCase()];
  const began = Date.now();
  // Looks at least once, and checks the time only after a look. With a timeout of 100, a quick
  // first miss is followed by the 120 ms pause and one last look.
  for (;;) {
    const { nodes } = await fns.snapshot(words);
    const selected = nodes.find((node) => node.ref === ref);
    const assertTextMatched = isShown(nodes, assertText);
    const assertValueMatched = isShown(nodes, assertValue);
    // Assertions replace the check of the list itself: once one is given, the value of the chosen
    // element no longer decides.
    const isMatched =
      assertText || assertValue
        ? assertTextMatched && assertValueMatched
        : [selected?.value, selected?.name].some((field) => includesNormalized(field, text));
    const elapsedMs = Date.now() - began;
    if (isMatched || elapsedMs > timeoutMs) return { isMatched, assertTextMatched, assertValueMatched, elapsedMs };
    await delay(POLL_MS);
  }
}

export const select: Verb = async (call) => {
  const request = parseSelectCommand(call.args);
  const { ref, value, assertText, assertValue } = request;
  const stop = (await guardCredentialField(call, ref)) ?? (await guardRiskyChoice(call, ref, value));
  if (stop) return stop;
  // The text that selectOption answers with is what verification looks for; the requested value
  // stands in when that answer is empty.
  const text = (await call.fns.selectOption(ref, value)) || value;
  const { isMatched, assertTextMatched, assertValueMatched, elapsedMs } = await verifySelectResult(
    call.fns,
    request,
    text,
  );
  return report(
    `Selected "${value}" in ${ref} (${isMatched ? 'verified' : 'not verified'} after ${elapsedMs}ms)`,
    !assertTextMatched && `The text "${assertText}" did not appear.`,
    !assertValueMatched && `The value "${assertValue}" did not appear.`,
    !isMatched && 'Warning: the choice went through, but the page shows no sign of the new value.',
  );
};
