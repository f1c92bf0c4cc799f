import type { BrowserPage, BrowserSnapshot, SnapshotNode } from '@velto/session-tools-core/browser-pane-fns';
import { looksLikeCredentialField } from '@velto/session-tools-core/browser/guards';
import type { CDPSession, ElementHandle, Frame, Page as DriverPage, SerializedAXNode } from 'puppeteer-core';

import { isConnected } from './in-page.js';

const MAX_NODES = 500;
const MAX_TEXT = 1000;
const UNLISTED_ROLES = new Set(['StaticText', 'InlineTextBox', 'LineBreak', 'RootWebArea']);

/** A node's id is unique only within its document. */
type TreeNode = SerializedAXNode & { loaderId?: string; backendNodeId?: number };

interface PageTree extends BrowserPage {
  listed: TreeNode[];
}

export const sessionOf = (frame: Frame) => Reflect.get(frame, 'client') as CDPSession;

const flatten = (node: TreeNode): TreeNode[] => [node, ...(node.children ?? []).flatMap(flatten)];
const notFound = (ref: string) =>
  new Error(`Element ${ref} not found. Run browser_snapshot first to get current element refs.`);
const textOf = (value: unknown) => String(value ?? '').slice(0, MAX_TEXT);

function hasWords({ role, name, value, description }: TreeNode, words: string[]): boolean {
  const text = [role, name, value, description].join(' ').toLowerCase();
  return words.every((word) => text.includes(word));
}

function describe(ref: string, { role, name, value, description, focused, checked, disabled }: TreeNode): SnapshotNode {
  return {
    ref,
    role: role.toLowerCase(),
    name: textOf(name),
    value: looksLikeCredentialField({ name }) ? undefined : textOf(value) || undefined,
    description: textOf(description) || undefined,
    focused: focused || undefined,
    checked: checked === true || undefined,
    disabled: disabled || undefined,
  };
}

/** What an agent sees of a page, and the refs by which it names elements. */
export class PaneSnapshots {
  readonly #page: DriverPage;
  readonly #refs = new Map<string, string>();
  readonly #nodes = new Map<string, TreeNode>();
  #lastRef = 0;
  #kept: { ref: string; element: ElementHandle } | undefined;
  #running: Promise<PageTree> | undefined;

  constructor(page: DriverPage) {
    this.#page = page;
  }

  /** Of a page with more elements than fit, those that have all the words are given, when there are any. */
  async take(words: string[] = []): Promise<BrowserSnapshot> {
    // A large page takes seconds, and a second reading would only queue behind the first.
    this.#running ??= this.#read().finally(() => (this.#running = undefined));
    const { listed, ...page } = await this.#running;
    const found = listed.length > MAX_NODES ? listed.filter((node) => hasWords(node, words)) : listed;
    const nodes = found.slice(0, MAX_NODES).map((node) => describe(this.#refOf(node), node));
    return { ...page, nodes, omitted: listed.length - nodes.length };
  }

  /** `read` goes out together with the check that the element is still there: each round trip is felt in a click. */
  async inspect<T>(ref: string, read: (element: ElementHandle) => Promise<T>): Promise<[ElementHandle, T]> {
    const kept = this.#kept;
    this.#kept = undefined;
    if (kept?.ref !== ref) kept?.element[Symbol.dispose]();
    const element =
      kept?.ref === ref
        ? kept.element
        : await this.#nodes
            .get(ref)
            ?.elementHandle()
            .catch(() => null);
    if (!element) throw notFound(ref);
    const [isThere, result] = await Promise.allSettled([element.evaluate(isConnected), read(element)]);
    if (isThere.status === 'rejected' || !isThere.value) throw notFound(ref);
    if (result.status === 'rejected') throw result.reason;
    return [element, result.value];
  }

  async element(ref: string): Promise<ElementHandle> {
    const [element] = await this.inspect(ref, async () => {});
    return element;
  }

  /** For the action that follows a safety check, which so meets the very element that was checked. */
  keep(ref: string, element: ElementHandle): void {
    this.#kept = { ref, element };
  }

  /** The name that the element has now, without reading the whole tree. */
  async nameOf(ref: string, element: ElementHandle): Promise<string> {
    const query = { objectId: element.remoteObject().objectId, fetchRelatives: false };
    const { nodes } = await sessionOf(element.frame).send('Accessibility.getPartialAXTree', query);
    return textOf(nodes[0]?.name?.value || this.#nodes.get(ref)?.name);
  }

  async #readTree(interestingOnly: boolean): Promise<TreeNode[]> {
    const root = await this.#page.accessibility.snapshot({ includeIframes: true, interestingOnly });
    return root ? flatten(root) : [];
  }

  /** The driver leaves out entries that can't take the focus, and so what many search fields suggest. */
  async #readWithEntries(): Promise<TreeNode[]> {
    const listed = await this.#readTree(true);
    if (!listed.some(({ role, children }) => role === 'listbox' && !children)) return listed;
    const known = new Set(listed.map(keyOf));
    const all = await this.#readTree(false);
    return all.filter((node) => known.has(keyOf(node)) || (node.role === 'option' && node.name));
  }

  async #read(): Promise<PageTree> {
    const all = await this.#readWithEntries();
    this.#dropOtherDocuments(new Set(all.map(({ loaderId }) => loaderId)));
    const listed = all.filter(({ role }) => !UNLISTED_ROLES.has(role));
    return { url: this.#page.url(), title: textOf(all[0]?.name), listed };
  }

  #refOf(node: TreeNode): string {
    const ref = this.#refs.get(keyOf(node)) ?? `@e${++this.#lastRef}`;
    this.#refs.set(keyOf(node), ref);
    this.#nodes.set(ref, node);
    return ref;
  }

  #dropOtherDocuments(documents: Set<string | undefined>): void {
    for (const [ref, node] of this.#nodes) {
      if (documents.has(node.loaderId)) continue;
      this.#nodes.delete(ref);
      this.#refs.delete(keyOf(node));
    }
  }
}

const keyOf = ({ loaderId, backendNodeId }: TreeNode) => `${loaderId}:${backendNodeId}`;
