import { tryParseJson } from '../utils/try-parse-json.ts';
import { stringifyValue } from './refs.ts';

export interface Verdict {
  result: 'pass' | 'fail' | 'unparsed';
  reason?: string;
  /** The nodes that are to be done again; never empty. */
  nodes?: string[];
}

/** Also with Markdown's marks around it or its label, and with the colons and dashes of other languages. */
const VERDICT = /VERDICT[*`]*[:：][\s*`]*(PASS|FAIL)\b[ \t*`]*(?:[—–:-]+[ \t]*([^\r\n]*))?/gi;
/** A hyphen can't end the list: it belongs to node ids. */
const NAMED_NODES = /^nodes=([a-z0-9,\- \t]+)(?:[—–:]+(.*))?$/is;

/** The last verdict of a reply counts. */
export function parseVerdict(reply: string): Verdict {
  const mark = [...reply.matchAll(VERDICT)].at(-1);
  if (!mark) return { result: 'unparsed' };
  const tail = mark[2]?.trim() ?? '';
  const named = NAMED_NODES.exec(tail);
  const nodes = (named?.[1] ?? '')
    .split(',')
    .map((id) => id.trim())
    .filter(Boolean);
  const reason = named ? named[2]?.trim() : tail;
  const result = mark[1]!.toLowerCase() === 'pass' ? 'pass' : 'fail';
  return { result, ...(reason && { reason }), ...(nodes.length > 0 && { nodes }) };
}

export function routeInstructions(branches: readonly { id: string; title: string }[]): string {
  return [
    'Choose exactly one of the branches below.',
    'Only the branch you choose will run; the others are skipped.',
    'Explain your choice, then end your reply with the decision on its own line:',
    'ROUTE: <branch id>',
    '',
    'The branches:',
    ...branches.map(({ id, title }) => (title === id ? `- ${id}` : `- ${id} — ${title}`)),
    '',
  ].join('\n');
}

/** The last route line counts, in any case and with Markdown's marks around it. */
export function parseRoute(reply: string): string | undefined {
  return [...reply.matchAll(/\bROUTE[*`]*[:：][ \t*`"'<]*([a-z0-9][a-z0-9-]*)/gi)].at(-1)?.[1]?.toLowerCase();
}

const FENCE = /```[a-z]*(?![a-z])([^]*?)```/i;
/** The marks of Chinese and Japanese lists stand without a blank. */
const MARKER = /^\s*(?:(?:[-*+•]|\d+[.)])\s+|(?:・|\d+[、．）])\s*)(.*)$/s;

const tidy = (items: string[]) => items.map((item) => item.trim()).filter(Boolean);

/** The elements of a JSON array, else the entries of a list, else the lines. */
export function parseFanOutItems(text: string): string[] {
  // Models introduce an array, and don't always fence it.
  const introduced = text.slice(text.search(/^[ \t]*\[/m), text.lastIndexOf(']') + 1);
  const array = [text, FENCE.exec(text)?.[1] ?? '', introduced].map(tryParseJson).find(Array.isArray);
  if (array) return tidy(array.map(stringifyValue));
  const lines = text.split(/\r?\n/).filter((line) => !line.trimStart().startsWith('```'));
  const entries = tidy(lines.map((line) => MARKER.exec(line)?.[1] ?? ''));
  return entries.length > 0 ? entries : tidy(lines);
}
