import { randomBytes } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page, PageSending } from '../types.ts';
import type { Target, TargetListener } from './browser.ts';
import type { CdpEvent } from './cdp-connection.ts';

interface WatchedPage extends Page {
  emitPressed(): void;
}

type Send = (method: string, params?: object) => Promise<unknown>;

interface PausedRequest {
  requestId: string;
  frameId: string;
  resourceType: string;
  request: {
    url: string;
    method: string;
    headers: Record<string, string>;
    postData?: string;
    hasPostData?: boolean;
  };
}

/** A document, frame or worker with its own line to the browser. */
interface Part {
  target: Target;
  page: WatchedPage | undefined;
  since: number;
  /** Those in which the script runs. */
  contexts: Set<number>;
  script?: Promise<{ identifier: string }>;
}

interface SendingWatchOptions {
  pageOfFrame(id: string): WatchedPage | undefined;
  onSending(sending: PageSending): void;
}

const SCRIPT = readFileSync(join(import.meta.dirname, 'hold-script.js'), 'utf8').replace('export default ', '');
const KINDS: Record<string, PageSending['kind']> = {
  Document: 'document',
  Ping: 'beacon',
  CSPViolationReport: 'beacon',
};

/** Sites can see it, and learn nothing from it. */
const randomName = () => `x${randomBytes(8).toString('hex')}`;
/**
 * All that the browser can name but pictures, styles, scripts, fonts and films: these are only ever read, there are many
 * of them, and each stop takes its time. One that a worker makes into something else bears another name.
 */
const STOPPED = ['Document', 'XHR', 'Fetch', 'EventSource', 'Ping', 'CSPViolationReport', 'Other'];

/** Stops at all that the web pages of a browser send, and at what they say over lines that are open already. */
export class SendingWatch {
  readonly #options: SendingWatchOptions;
  readonly #binding = randomName();
  readonly #receiver = randomName();
  readonly #secret = randomBytes(16).toString('hex');
  readonly #parts = new Set<Part>();
  readonly #frames = new Map<string, Part>();
  readonly #holding = new WeakSet<WatchedPage>();
  /** Workers that outlive their pages are held from the first page on that was. */
  #areWorkersHeld = false;
  #send: Send = async () => {};

  constructor(options: SendingWatchOptions) {
    this.#options = options;
  }

  /** On the browser's own session, which alone is told of the requests of workers and new windows. */
  async start(send: Send): Promise<void> {
    this.#send = send;
    await send('Fetch.enable', { patterns: STOPPED.map((resourceType) => ({ resourceType })) });
  }

  /** The browser has ended, and tells nothing any more of what it had open. */
  forget(): void {
    this.#parts.clear();
    this.#frames.clear();
  }

  readonly watchWorker = (target: Target): TargetListener => this.#adopt(target, undefined);

  /** Part of the set-up burst of a new target; answers what takes its events. */
  watchPage(target: Target, page: WatchedPage): TargetListener {
    return this.#adopt(target, page);
  }

  event({ method, params }: CdpEvent): void {
    if (method === 'Fetch.requestPaused') this.#paused(params as unknown as PausedRequest);
  }

  /** Whether messages wait for their answer. Completes when that holds in every part of the page. */
  async hold(page: WatchedPage, isHolding: boolean): Promise<void> {
    if (isHolding === this.#holding.has(page)) return;
    if (isHolding) this.#holding.add(page);
    else this.#holding.delete(page);
    this.#areWorkersHeld ||= isHolding;
    const parts = [...this.#parts].filter((part) => part.page === page || (isHolding && !part.page));
    await Promise.all(parts.map((part) => this.#tellHolding(part, isHolding)));
  }

  #adopt(target: Target, page: WatchedPage | undefined): TargetListener {
    const part: Part = { target, page, since: Date.now(), contexts: new Set() };
    this.#parts.add(part);
    this.#frames.set(target.id, part);
    const set = (method: string, params?: object) => void target.send(method, params).catch(() => {});
    set('Runtime.enable');
    set('Runtime.addBinding', { name: this.#binding });
    if (target.type.endsWith('worker')) set('Runtime.evaluate', { expression: this.#source(part) });
    else {
      set('Page.enable');
      this.#register(part);
    }
    target.adoptParts((inner) => this.#adopt(inner, page), ['iframe', 'worker'], true);
    return { event: (event) => this.#partEvent(part, event), detached: () => void this.#parts.delete(part) };
  }

  #isHeld({ page }: Part): boolean {
    return page ? this.#holding.has(page) : this.#areWorkersHeld;
  }

  #source(part: Part): string {
    const settings = [this.#binding, this.#receiver, this.#secret, this.#isHeld(part)];
    return `(${SCRIPT})(${settings.map((one) => JSON.stringify(one)).join()})`;
  }

  #register(part: Part): void {
    const script = { source: this.#source(part), runImmediately: true };
    part.script = part.target.send('Page.addScriptToEvaluateOnNewDocument', script) as Promise<{ identifier: string }>;
    part.script.catch(() => {});
  }

  async #tellHolding(part: Part, isHolding: boolean): Promise<void> {
    const previous = part.script;
    // First, so that there is no moment without one. Of two the later counts.
    if (previous) this.#register(part);
    const told = [...part.contexts].map((contextId) => this.#tell(part, contextId, 'hold', isHolding));
    await Promise.all([part.script, ...told]).catch(() => {});
    const old = await previous?.catch(() => undefined);
    if (old) part.target.send('Page.removeScriptToEvaluateOnNewDocument', old).catch(() => {});
  }

  async #tell(part: Part, contextId: number, ...words: unknown[]): Promise<void> {
    const values = [this.#secret, ...words].map((one) => JSON.stringify(one)).join();
    const call = { expression: `${this.#receiver}(${values})`, contextId, silent: true };
    // A document that has gone.
    await part.target.send('Runtime.evaluate', call).catch(() => part.contexts.delete(contextId));
  }

  #partEvent(part: Part, { method, params }: CdpEvent): void {
    if (method === 'Page.frameAttached') this.#frames.set(params['frameId'] as string, part);
    if (method === 'Page.frameDetached' && params['reason'] === 'remove')
      this.#frames.delete(params['frameId'] as string);
    if (method === 'Runtime.bindingCalled' && params['name'] === this.#binding) {
      this.#receive(part, params['executionContextId'] as number, params['payload'] as string);
    }
  }

  #receive(part: Part, contextId: number, payload: string): void {
    const [secret, kind, id, url = '', ...lines] = payload.split('\n');
    if (secret !== this.#secret) return;
    const { page, since } = part;
    if (kind === 'ready') part.contexts.add(contextId);
    else if (kind === 'pressed') page?.emitPressed();
    else {
      const content = lines.join('\n');
      const answer = (isSent: boolean) => {
        if (kind === 'held') void this.#tell(part, contextId, 'settle', Number(id), isSent);
      };
      const body = content ? content.slice(content.indexOf(' ') + 1) : undefined;
      const isRefused = kind === 'refused';
      const said = { method: isRefused ? url : 'SEND', url, headers: {}, body };
      this.#options.onSending({ page, since, kind: isRefused ? 'line' : 'message', ...said, answer });
    }
  }

  #paused({ requestId, frameId, resourceType, request }: PausedRequest): void {
    const { url, method, headers, postData, hasPostData } = request;
    const kind = KINDS[resourceType] ?? 'request';
    const answer = (isSent: boolean) => {
      const refusal = { requestId, errorReason: 'Aborted' };
      // A request whose page went away meanwhile can't be answered, and needs no answer.
      this.#send(isSent ? 'Fetch.continueRequest' : 'Fetch.failRequest', isSent ? { requestId } : refusal).catch(
        () => {},
      );
    };
    const { page = this.#options.pageOfFrame(frameId), since } = this.#frames.get(frameId) ?? {};
    const body = postData ?? (hasPostData ? undefined : null);
    this.#options.onSending({ page, since, kind, method, url, headers, body, answer });
  }
}
