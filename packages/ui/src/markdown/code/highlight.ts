import { startTransition, useEffect, useState } from 'react';
import type { HighlightThemes } from '../MarkdownContext.tsx';

export interface CodeToken {
  content: string;
  style?: Record<string, string>;
}
export type TokenLines = CodeToken[][];

interface Job {
  code: string;
  language: string;
  themes: HighlightThemes;
}
export interface HighlightRequest extends Job {
  id: number;
  /** The lines before it are left out of the answer. */
  fromLine: number;
}
export interface HighlightAnswer {
  id: number;
  lines: TokenLines | null;
}

const MAX_KEPT = 400;
const kept = new Map<string, TokenLines>();
const keyOf = ({ code, language, themes }: Job): string => `${language} ${themes.join(' ')}\n${code}`;

function keep(job: Job, lines: TokenLines): void {
  kept.set(keyOf(job), lines);
  if (kept.size > MAX_KEPT) kept.delete(kept.keys().next().value!);
}

const waiting = new Map<number, (lines: TokenLines | null) => void>();
let worker: Worker | undefined;
let lastId = 0;

/** A grammar takes up to a second to get ready, which a window that draws must not wait for. */
function startWorker(): Worker {
  const started = new Worker(new URL('./highlight-worker.ts', import.meta.url), { type: 'module' });
  started.addEventListener('message', ({ data }: MessageEvent<HighlightAnswer>) => {
    waiting.get(data.id)?.(data.lines);
    waiting.delete(data.id);
  });
  started.addEventListener('error', () => {
    for (const answer of waiting.values()) answer(null);
    waiting.clear();
    worker = undefined;
  });
  return started;
}

function highlight(job: Job, fromLine: number): Promise<TokenLines | null> {
  if (typeof Worker === 'undefined') return Promise.resolve(null);
  worker ??= startWorker();
  lastId += 1;
  const request: HighlightRequest = { id: lastId, fromLine, ...job };
  const { promise, resolve } = Promise.withResolvers<TokenLines | null>();
  waiting.set(request.id, resolve);
  worker.postMessage(request);
  return promise;
}

/** Colours one growing text: while a version of it is on its way, only the newest one waits. */
class Colouring {
  #isBusy = false;
  #next: { job: Job; isIncomplete: boolean } | undefined;
  #last: { key: string; lines: TokenLines } | undefined;
  readonly #show: (lines: TokenLines) => void;

  constructor(show: (lines: TokenLines) => void) {
    this.#show = show;
  }

  async colour(job: Job, isIncomplete: boolean): Promise<void> {
    this.#next = { job, isIncomplete };
    if (this.#isBusy) return;
    this.#isBusy = true;
    while (this.#next) {
      const current = this.#next;
      this.#next = undefined;
      // Finished lines keep their colours, and taking them from the worker again would hold up the page.
      const key = keyOf(current.job);
      const finished = this.#last && key.startsWith(this.#last.key) ? this.#last.lines.slice(0, -1) : [];
      const added = await highlight(current.job, finished.length);
      if (!added) continue;
      const lines = [...finished, ...added];
      this.#last = { key, lines };
      if (!current.isIncomplete) keep(current.job, lines);
      startTransition(() => this.#show(lines));
    }
    this.#isBusy = false;
  }
}

/** Coloured lines of a code text; undefined until they are there, and for languages nobody knows. */
export function useHighlightedCode(
  code: string,
  language: string | undefined,
  themes: HighlightThemes,
  isIncomplete: boolean,
): TokenLines | undefined {
  const [lines, setLines] = useState<TokenLines>();
  const [colouring] = useState(() => new Colouring(setLines));
  const [light, dark] = themes;
  const known = language ? kept.get(keyOf({ code, language, themes })) : undefined;
  const isKnown = known !== undefined;
  useEffect(() => {
    if (language && !isKnown) void colouring.colour({ code, language, themes: [light, dark] }, isIncomplete);
  }, [colouring, code, language, light, dark, isIncomplete, isKnown]);
  return known ?? lines;
}
