/*
 * Finds a query in the turns of a chat as the reader sees them. Each turn is first reduced to
 * searchable text, with Markdown stripped from the answers, and each occurrence then becomes a
 * match that names its turn and its place within it.
 */
import { splitFollowUps, type Passage, type Turn } from '@velto/ui';
import { getTurnKey } from '../turn-key.ts';

export interface SearchMatch {
  turnId: string;
  turnIndex: number;
  matchIndexInTurn: number;
}

/** By a pattern and not on lowered texts: lowering changes the length of some letters. */
export function findOccurrences(text: string, query: string): Passage[] {
  // The u flag rejects needless escapes, so only characters with a meaning in patterns get a
  // backslash.
  const pattern = new RegExp(query.replaceAll(/[\\^$.*+?()[\]{}|]/g, '\\$&'), 'giu');
  return [...text.matchAll(pattern)].map(({ index, 0: found }) => ({ start: index, end: index + found.length }));
}

/**
 * The one capturing group makes split put code at odd indexes. A fence that is never closed runs
 * to the end of the text.
 */
const CODE = /(^ *```[^\n]*\n[\s\S]*?(?:^ *```|$(?![\s\S]))|`[^`\n]+`)/m;
const DRAWN_AS_PICTURE = /^ *```(?:mermaid|diff|latex|math|datatable|spreadsheet|\w+-preview)\b/;

/**
 * Images go before links, or "![a](b)" would leave "!a" behind.
 */
const withoutMarks = (prose: string): string =>
  prose
    .replaceAll(/!\[[^[\]\n]*\]\([^()\n]*\)/g, '')
    .replaceAll(/\[([^[\]\n]*)\]\([^()\n]*\)/g, '$1')
    .replaceAll(/<\/?[a-z][^<>\n:@]*>/gi, '')
    .replaceAll(/^[ |:=-]{3,}$/gm, '')
    .replaceAll(/^ *(?:> ?|#{1,6} |[-+*] (?:\[[ x]\] )?|\d+[.)] )+/gm, '')
    .replaceAll(/^\|.*$/gm, (row) => row.replaceAll('|', '\n'))
    .replaceAll(/(\*{1,3}|~~)(?=\S)([^*~\n]*[^\s*~])\1/g, '$2')
    .replaceAll(/\*\*|(?<![\p{L}\d])_{1,2}([^_\n]+)_{1,2}(?![\p{L}\d])/gu, '$1')
    .replaceAll(/\\([!-/:-@[-`{-~])/g, '$1');

/** What the page shows of Markdown. Counting its marks would lead the reader to matches that aren't there. */
export function stripMarkup(markdown: string): string {
  const showCode = (code: string) =>
    DRAWN_AS_PICTURE.test(code) ? '' : code.replaceAll(/^ *```.*$/gm, '').replace(/^`(.*)`$/, '$1');
  return markdown
    .split(CODE)
    .map((part, index) => (index % 2 === 1 ? showCode(part) : withoutMarks(part)))
    .join('');
}

/**
 * Keyed by the turn object: a changed answer needs a new object to be stripped afresh.
 */
const stripped = new WeakMap<Turn, string>();

function searchableText(turn: Turn): string {
  if (turn.type === 'user') {
    const { text, followUps } = splitFollowUps(turn.message.content);
    return [text, ...followUps.flatMap(({ quote, note }) => [quote, note])].join('\n');
  }
  if (turn.type !== 'assistant') return turn.type === 'system' ? turn.message.content : '';
  if (!stripped.has(turn)) stripped.set(turn, stripMarkup(turn.response?.text ?? ''));
  return stripped.get(turn)!;
}

export function findMatches(turns: Turn[], query: string): SearchMatch[] {
  // An empty pattern would match at every position, three times in "ab".
  if (!query) return [];
  return turns.flatMap((turn, turnIndex) =>
    findOccurrences(searchableText(turn), query).map((_, matchIndexInTurn) => ({
      turnId: getTurnKey(turn),
      turnIndex,
      matchIndexInTurn,
    })),
  );
}
