/*
 * Carries out the verbs that act on the page by pointer, keyboard, clipboard, file upload or
 * scrolling. A verb checks its words first, then asks the guards that apply, and only then calls
 * the browser. A guard that objects answers with a finished result, which the verb returns in
 * place of acting; undefined means go on. Several reports end with the element that has the focus
 * afterwards, so that the agent sees where its next keys would go.
 */
import { SCROLL_DIRECTIONS } from '../../browser-pane-fns.ts';
import { guardCredentialField, guardRiskyClick, guardRiskyKeys, guardSignedIn, guardUpload } from '../guards.ts';
import { describeActive, getPageMetrics } from '../page-metrics.ts';
import { isNumber, oneOf, optionalNumber, required } from '../parse.ts';
import { pressNotes, report, shortText } from '../report.ts';
import type { Verb, VerbCall } from '../types.ts';

/** These keys put nothing into the field that has the focus, and take nothing out. */
const LEAVING_KEYS = /^(tab|escape|enter)$/i;

/** The names under which a keyboard knows the keys that press a button. */
const PRESSING_KEYS = new Map([
  ['enter', '\n'],
  ['numpadenter', '\n'],
  ['space', ' '],
]);

/**
 * The click guard is asked only when the signed-in guard has no objection. The words must have
 * passed isNumber before, since a missing one would become NaN here.
 */
const guardPress = async (call: VerbCall, x?: string, y?: string) =>
  (await guardSignedIn(call)) ?? guardRiskyClick(call, { x: Number(x), y: Number(y) });

const activeLine = async ({ fns }: VerbCall) => `Active element: ${describeActive(await getPageMetrics(fns))}`;

const clickAt: Verb = async (call) => {
  const [x, y] = call.args;
  if (![x, y].every(isNumber)) throw new Error('click-at requires x and y as numbers. Example: click-at 350 200');
  const stop = await guardPress(call, x, y);
  if (stop) return stop;
  const press = await call.fns.clickAtCoordinates(Number(x), Number(y));
  // The focus is read after the click, which may have moved it.
  return report(`Clicked at (${x}, ${y})`, await activeLine(call), ...pressNotes(press));
};

const drag: Verb = async (call) => {
  const [x1, y1, x2, y2] = call.args;
  if (![x1, y1, x2, y2].every(isNumber)) throw new Error('drag requires four numbers. Example: drag 100 200 300 400');
  // A drag that ends on the element where it began is a click.
  const stop = await guardPress(call, x1, y1);
  if (stop) return stop;
  const press = await call.fns.drag(Number(x1), Number(y1), Number(x2), Number(y2));
  return report(`Dragged from (${x1}, ${y1}) to (${x2}, ${y2})`, ...pressNotes(press));
};

const fill: Verb = async (call) => {
  const [ref, ...words] = call.args;
  if (!ref || words.length === 0) throw new Error('fill requires ref and value. Example: fill @e5 user@example.com');
  const stop = await guardCredentialField(call, ref);
  if (stop) return stop;
  const value = words.join(' ');
  const kept = await call.fns.fillElement(ref, value);
  // The second line appears only when the browser reports a value that differs from the one given,
  // for example after the page has reformatted it.
  return report(
    `Filled element ${ref} with ${value.length} characters`,
    kept !== undefined && kept !== value && `The field now reads "${shortText(kept)}".`,
  );
};

const type: Verb = async (call) => {
  // Words are joined by single spaces, so several spaces in a row survive only if they were quoted
  // or the command came as an array.
  const text = required(call.args.join(' '), 'type requires text. Example: type Hello World');
  // Enter can move the focus, so each line is checked for the field that it goes to.
  for (const line of text.split(/(?<=[\r\n])/)) {
    // The break stays at the end of its piece: "a\nb" is handled as "a\n" and then "b". Each piece
    // is typed before the next is checked, so a stop midway leaves the earlier ones typed.
    const stop = (await guardCredentialField(call)) ?? (await guardRiskyKeys(call, line));
    if (stop) return stop;
    await call.fns.typeText(line);
  }
  return report(`Typed ${text.length} characters`, await activeLine(call));
};

const upload: Verb = async (call) => {
  const [ref, ...paths] = call.args;
  if (!ref || paths.length === 0)
    throw new Error('upload requires ref and path. Example: upload @e3 /path/to/file.pdf');
  // The guard gets the whole list of paths, so the decision covers the upload as one.
  const stop = await guardUpload(call, ref, paths);
  if (stop) return stop;
  await call.fns.uploadFile(ref, paths);
  return report(`Attached ${paths.length} file(s) to ${ref}`);
};

const setClipboard: Verb = async ({ args, fns }) => {
  const text = required(args.join(' '), 'set-clipboard requires text. Example: set-clipboard Hello');
  await fns.setClipboard(text);
  return report(`Clipboard set (${text.length} characters)`);
};

/**
 * An empty clipboard gets a sentence of its own, as an empty output would tell the agent nothing.
 */
const getClipboard: Verb = async ({ fns }) => report((await fns.getClipboard()) || '(The clipboard is empty.)');

const paste: Verb = async (call) => {
  const text = required(call.args.join(' '), 'paste requires text. Example: paste Hello');
  // Asked before the clipboard is written, so a refused paste leaves its content alone.
  const stop = await guardCredentialField(call);
  if (stop) return stop;
  await call.fns.setClipboard(text);
  // The shortcut follows the system this process runs on: Command on macOS, Control elsewhere.
  await call.fns.sendKey({ key: 'v', modifiers: [process.platform === 'darwin' ? 'meta' : 'control'] });
  return report(`Pasted ${text.length} characters`, await activeLine(call));
};

/**
 * Exported because index.ts repeats a "type" command by pressing Enter alone, instead of typing
 * its text twice.
 */
export const pressKey: Verb = async (call) => {
  const key = required(call.args[0], 'key requires a key. Example: key Enter');
  // Modifiers may be separate words or joined: "shift control", "Shift+Control" and
  // "shift,control" give the same two.
  const modifiers = call.args.slice(1).flatMap((word) => word.toLowerCase().split(/[+,]/));
  const refusal = LEAVING_KEYS.test(key) ? undefined : await guardCredentialField(call);
  // Enter and Space are passed as the characters they stand for, so the guard sees "key Enter"
  // just as it sees a line break in typed text. Enter skips the credential check above, but not
  // this one.
  const stop = refusal ?? (await guardRiskyKeys(call, PRESSING_KEYS.get(key.toLowerCase()) ?? key));
  if (stop) return stop;
  await call.fns.sendKey({ key, modifiers });
  // "key k meta" is reported as "Pressed meta+k".
  return report(`Pressed ${[...modifiers, key].join('+')}`, await activeLine(call));
};

const scroll: Verb = async ({ args, fns }) => {
  // A missing direction passes oneOf as undefined and is caught by required; a wrong one fails in
  // oneOf, which lists the valid ones.
  const direction = required(
    oneOf(args[0], SCROLL_DIRECTIONS, 'scroll direction'),
    'scroll requires a direction. Example: scroll down 800',
  );
  await fns.scroll(direction, optionalNumber(args[1], 'scroll amount'));
  // Read after scrolling, so the report shows where the page really stopped. If the page can't be
  // read, the position line is left out.
  const after = await getPageMetrics(fns);
  return report(
    `Scrolled ${direction}`,
    after &&
      `Position: (${Math.round(after.scrollX)}, ${Math.round(after.scrollY)}) of (${after.maxScrollX}, ${after.maxScrollY})`,
  );
};

/**
 * The keys are the words an agent types, in lower case, because index.ts lowers the verb before
 * looking it up.
 */
export const INPUT_VERBS = {
  'click-at': clickAt,
  drag,
  fill,
  type,
  upload,
  'set-clipboard': setClipboard,
  'get-clipboard': getClipboard,
  paste,
  key: pressKey,
  scroll,
};
