/*
 * Carries out clicks, drags, typing, choices, uploads and key presses in one pane. An element is
 * found by its ref in a snapshot, by a point or by the focus; the last two are followed down
 * through frames and shadow roots. A press then goes by the real mouse or, where that would
 * disturb the user, by events made inside the page. Keys go through one private method that first
 * tells the pane's focus to expect them. Copy, cut and paste work on a clipboard string kept here,
 * which carries over from one call to the next.
 */
import type { ElementFacts, Press } from '@velto/session-tools-core/browser-pane-fns';
import type { ElementHandle, Frame, JSHandle, KeyInput, Page as DriverPage, Point } from 'puppeteer-core';
import type { DrivenPane } from './driven-pane.ts';
import * as inPage from './in-page.js';
import { type PaneSnapshots, sessionOf } from './pane-snapshot.ts';

type FileInput = ElementHandle & ThisParameterType<ElementHandle['uploadFile']>;

/**
 * Shared by the real mouse and the simulated path, so that a page sees about as many moves either
 * way.
 */
const DRAG_STEPS = 10;
/** A longer text is inserted at once. */
const MAX_KEY_PRESSES = 200;
/**
 * The names are matched as they stand, in lower case; two of the driver's keys have a second
 * spelling here.
 */
const MODIFIERS: Record<string, KeyInput> = {
  shift: 'Shift',
  control: 'Control',
  ctrl: 'Control',
  alt: 'Alt',
  meta: 'Meta',
  cmd: 'Meta',
};
const CLIPBOARD_KEYS: Record<string, string> = { c: 'copy', x: 'cut', v: 'paste' };

/** No script sees into a closed shadow root, and a password field may lie there. */
async function closedRootOf(element: ElementHandle): Promise<JSHandle | undefined> {
  // The protocol does list closed roots when it describes a node. The root found is turned into a
  // handle of the same realm as the element, so that both can be passed to one function in the
  // page.
  const { objectId } = element.remoteObject();
  const { node } = await sessionOf(element.frame).send('DOM.describeNode', { objectId, depth: 0 });
  const root = node.shadowRoots?.find(({ shadowRootType }) => shadowRootType === 'closed');
  // The realm is no part of the driver's public types, hence the read by name; an update of the
  // driver can break this.
  const realm = Reflect.get(element, 'realm') as { adoptBackendNode(id: number): Promise<JSHandle> };
  return root && realm.adoptBackendNode(root.backendNodeId);
}

/**
 * The function in the page goes down through open shadow roots by itself. It stops at a host with
 * a closed one, so the search starts again inside that root until an element without a closed root
 * is reached.
 */
async function findInnermost(frame: Frame, point: Point | undefined): Promise<ElementHandle> {
  let element = (await frame.evaluateHandle(inPage.findElement, point)) as ElementHandle;
  for (let root = await closedRootOf(element); root; root = await closedRootOf(element)) {
    const inner = (await frame.evaluateHandle(inPage.findElement, point, root)) as ElementHandle;
    // With nothing at the point inside the root, the page answers the root's host, which is the
    // element already held. Without this check the loop would never end.
    if ((await inner.backendNodeId()) === (await element.backendNodeId())) break;
    element = inner;
  }
  return element;
}

/** Follows a point, or the focus, through frames; the answer's point is that of the element's own document. */
async function locate(frame: Frame, point?: Point): Promise<{ element: ElementHandle; point?: Point }> {
  const element = await findInnermost(frame, point);
  const inner = await element.contentFrame();
  // A document's root element names its own frame.
  if (!inner || inner === frame) return { element, point };
  // A frame's document counts from the corner of its content, inside the border. With that corner
  // at (100, 50), the point (130, 90) becomes (30, 40) in the inner document. Without a point only
  // the focus is followed.
  const corner = await element.evaluate(inPage.contentCorner);
  return locate(inner, point && { x: point.x - corner.x, y: point.y - corner.y });
}

/** Acts in a page without taking the keyboard or the clipboard from the user. */
export class PaneActions {
  /** The pane's own: the system's holds what the user copied, passwords too. */
  clipboard = '';
  readonly #page: DriverPage;
  readonly #snapshots: PaneSnapshots;
  readonly #pane: DrivenPane;

  constructor(page: DriverPage, snapshots: PaneSnapshots, pane: DrivenPane) {
    this.#page = page;
    this.#snapshots = snapshots;
    this.#pane = pane;
  }

  /**
   * Without a ref it describes the element that has the focus, and lets go of the handle
   * afterwards. With one, the handle is given back to the snapshots under that ref and so must not
   * be disposed of here.
   */
  async describe(ref?: string): Promise<ElementFacts> {
    const read = async (element: ElementHandle) => {
      const [field, label] = await Promise.all([
        element.evaluate(inPage.readField),
        this.#snapshots.nameOf(ref ?? '', element),
      ]);
      return { ...field, label };
    };
    if (!ref) {
      using focused = await this.#focused();
      return await read(focused);
    }
    const [element, facts] = await this.#snapshots.inspect(ref, read);
    this.#snapshots.keep(ref, element);
    return facts;
  }

  /**
   * What lies at the point may be an icon, so the facts are those of the control around it. The
   * visible text serves as label only when the snapshots give no name.
   */
  async describeAt(point: Point): Promise<ElementFacts> {
    using innermost = (await locate(this.#page.mainFrame(), point)).element;
    using element = (await innermost.evaluateHandle(inPage.findPressed)) as ElementHandle;
    const label = (await this.#snapshots.nameOf('', element)) || (await element.evaluate(inPage.readShortText));
    return { ...(await element.evaluate(inPage.readField)), label };
  }

  async click(ref: string): Promise<Press> {
    // The point is null when something else covers the element's middle or it has no box; the
    // driver's own click is used then.
    const [found, point] = await this.#snapshots.inspect(ref, (element) => element.evaluate(inPage.aimAt));
    using element = found;
    try {
      const isSimulated = !(await this.#mayUseMouse());
      if (isSimulated) await element.evaluate(inPage.simulatePointer, undefined);
      // The driver's own way takes many round trips; it is needed for frames and for what is covered.
      else if (!point || element.frame.parentFrame()) await element.click();
      else await this.#page.mouse.click(point.x, point.y);
      return this.#pressed(isSimulated);
    } catch (error) {
      throw new Error(`Failed to click ${ref}: ${(error as Error).message}`, { cause: error });
    }
  }

  /** A click, or with `end` a drag. */
  async press(start: Point, end?: Point): Promise<Press> {
    const { mouse } = this.#page;
    if (await this.#mayUseMouse()) {
      await mouse.move(start.x, start.y);
      await mouse.down();
      if (end) await mouse.move(end.x, end.y, { steps: DRAG_STEPS });
      await mouse.up();
      return this.#pressed(false);
    }
    // The simulated press happens in the innermost document, so its point may differ from the
    // start. The end stays in page coordinates, and only its distance from the start is used
    // below.
    const { element, point = start } = await locate(this.#page.mainFrame(), start);
    const { x, y } = end ?? start;
    // A drag from (10, 10) to (60, 10) whose inner point is (5, 5) runs through x = 5, 10, 15 and
    // so on to 55. A click has the single step 0, which is the point itself.
    const path = Array.from({ length: end ? DRAG_STEPS + 1 : 1 }, (_, step) => ({
      x: point.x + ((x - start.x) * step) / DRAG_STEPS,
      y: point.y + ((y - start.y) * step) / DRAG_STEPS,
    }));
    await element.evaluate(inPage.simulatePointer, path);
    return this.#pressed(true);
  }

  #pressed(isSimulated: boolean): Press {
    return { isSimulated, refusedQuestion: this.#pane.refusedQuestion };
  }

  async fill(ref: string, value: string): Promise<string | undefined> {
    await using element = await this.#snapshots.element(ref);
    // A string is an example of the form that the field wants, null means that the value is set,
    // and undefined leaves the work to the keyboard.
    const form = await element.evaluate(inPage.setExactly, value);
    if (form) throw new Error(`Element ${ref} takes a value like ${form}.`);
    if (form === undefined) {
      if (!(await element.evaluate(inPage.focusAndSelect))) throw new Error(`Element ${ref} takes no text.`);
      const keyboard = await this.#keyboard();
      // Deletes what has just been selected, so an empty value leaves the field empty.
      await keyboard.press('Backspace');
      // Enter would send the form.
      if (/[\r\n]/.test(value)) await keyboard.sendCharacter(value);
      else await this.type(value);
    }
    return element.evaluate(inPage.announceChange);
  }

  async type(text: string): Promise<void> {
    const keyboard = await this.#keyboard();
    await (text.length > MAX_KEY_PRESSES ? keyboard.sendCharacter(text) : keyboard.type(text));
  }

  async select(ref: string, value: string): Promise<string> {
    await using element = await this.#snapshots.element(ref);
    const chosen = await element.evaluate(inPage.chooseOption, value);
    // An empty label is a valid answer too, so the type is tested and not the truth of the value.
    if (typeof chosen === 'string') return chosen;
    if (chosen === null) {
      // A list that the page draws itself has its options only while it is open.
      await this.click(ref);
      const { nodes } = await this.#snapshots.take(['option']);
      const option = nodes.find(
        ({ role, name }) =>
          role === 'option' && name.replaceAll(/\s+/g, ' ').trim().toLowerCase() === value.toLowerCase(),
      );
      if (option) {
        await this.click(option.ref);
        return option.name;
      }
    }
    throw new Error(`Element ${ref} has no option "${value}".`);
  }

  async upload(ref: string, paths: string[]): Promise<void> {
    await using element = await this.#snapshots.element(ref);
    using field = await element.evaluateHandle(inPage.findFileField);
    const input = field.asElement();
    // The page answers null when there is no file field or more than one to pick from, and a
    // handle to null is no element.
    if (!input) throw new Error(`Element ${ref} is no file input.`);
    await (input as FileInput).uploadFile(...paths);
  }

  async sendKey(key: string, names: string[]): Promise<void> {
    if (!key.trim()) throw new Error('browser_key requires key');
    const unknown = names.find((name) => !Object.hasOwn(MODIFIERS, name));
    if (unknown !== undefined) throw new Error(`Unknown modifier "${unknown}". Use shift, control, alt or meta.`);
    const modifiers = names.map((name) => MODIFIERS[name]!);
    const isCommand = modifiers.includes('Control') || modifiers.includes('Meta');
    // Both "KeyC" and "C" become "c". With control or meta that is a copy, and shift with insert
    // is a paste; these never reach the keyboard.
    const letter = key.toLowerCase().replace(/^key/, '');
    const action = letter === 'insert' && modifiers.includes('Shift') ? 'paste' : isCommand && CLIPBOARD_KEYS[letter];
    if (action) {
      await using element = await this.#focused();
      this.clipboard = await element.evaluate(inPage.useClipboard, action, this.clipboard);
      return;
    }
    const keyboard = await this.#keyboard();
    try {
      for (const modifier of modifiers) await keyboard.down(modifier);
      // The driver's names of keys begin with a capital: "enter" becomes "Enter" and "arrowDown"
      // becomes "ArrowDown". A single character stays as it is.
      await keyboard.press((key.length > 1 ? key[0]!.toUpperCase() + key.slice(1) : key) as KeyInput);
    } finally {
      // Also after a failed press, or the modifier would stay down for whatever is typed next.
      for (const modifier of modifiers) await keyboard.up(modifier);
    }
  }

  /** Real mouse input raises its window, so it is only for one that is in front already. */
  async #mayUseMouse(): Promise<boolean> {
    return !this.#pane.hasDisplay || this.#pane.isInFront();
  }

  async #keyboard(): Promise<DriverPage['keyboard']> {
    // Has to come before the first key, so whoever sends keys asks for the keyboard here and does
    // not take it from the page.
    this.#pane.focus.expectKeys(await this.#pane.isInFront());
    return this.#page.keyboard;
  }

  async #focused(): Promise<ElementHandle> {
    return (await locate(this.#page.mainFrame())).element;
  }
}
