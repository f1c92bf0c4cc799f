/*
 * Turns the raw text that a tool answered with into something the preview can draw.
 * extractOverlayData picks the form by the tool's name and leaves the details to a parser for that
 * kind of tool. The parsers first look for a JSON record with known fields and otherwise fall back
 * to the text, so an unfamiliar answer is still shown. extractOverlayCards decides which cards a
 * call gets, and picturesIn finds the image paths in an answer.
 */
import { isRecord } from '@velto/shared/utils/is-record';
import { setbackOf } from '../chat/call-outcome.ts';
import type { ActivityItem } from '../chat/turns.ts';
import { parseJsonContainer, parseJsonTree } from './json.ts';

export interface ReadResult {
  content: string;
  startLine?: number;
  numLines?: number;
  totalLines?: number;
}

/** How the output of a call is best shown. */
type OverlayData =
  | ({ type: 'code'; filePath: string } & ReadResult)
  | { type: 'terminal'; output: string; exitCode?: number }
  | { type: 'json'; data: object }
  | { type: 'markdown'; content: string };

/**
 * The number may also end the line, because trimming the result can take the tab from an empty
 * last line.
 */
const NUMBERED_LINE = /^ *(\d+)(?:\t|→|$)/;
const numberOf = (value: unknown) => (typeof value === 'number' ? value : undefined);

/**
 * Gives an empty record for anything else, so that callers can take fields out without a check.
 */
function recordIn(result: string): Record<string, unknown> {
  const parsed = parseJsonContainer(result);
  return isRecord(parsed) ? parsed : {};
}

/** One backend answers with a record, one with numbered lines, one with the bare text. */
export function parseReadResult(result: string): ReadResult {
  const { file } = recordIn(result);
  if (isRecord(file) && typeof file.content === 'string') {
    const { content, startLine, numLines, totalLines } = file;
    return { content, startLine: numberOf(startLine), numLines: numberOf(numLines), totalLines: numberOf(totalLines) };
  }
  const lines = result.trimEnd().split('\n');
  // Without a number in the first line this is NaN, which equals nothing, so the check below fails
  // at once.
  const startLine = Number(NUMBERED_LINE.exec(lines[0]!)?.[1]);
  const isNumbered = lines.every((line, index) => Number(NUMBERED_LINE.exec(line)?.[1]) === startLine + index);
  // A file of bare numbers such as 1, 2, 3 would pass the count as well, so at least one separator
  // is required. Text that is not numbered is returned untrimmed.
  if (!isNumbered || !/[\t→]/.test(result)) return { content: result };
  const content = lines.map((line) => line.replace(NUMBERED_LINE, '')).join('\n');
  return { content, startLine, numLines: lines.length };
}

export function parseBashResult(result: string): { output: string; exitCode?: number } {
  const { stdout, stderr, exitCode } = recordIn(result);
  // An empty stream is dropped before joining, so it leaves no blank line.
  if (typeof stdout === 'string' && typeof stderr === 'string') {
    return { output: [stdout, stderr].filter(Boolean).join('\n'), exitCode: numberOf(exitCode) };
  }
  // Only counts at the very start of the output. If no code is stated it stays undefined, which is
  // not the same as 0.
  const stated = /^Exit code:? (\d+)/.exec(result)?.[1];
  return { output: result, exitCode: stated === undefined ? undefined : Number(stated) };
}

/** Of a search in files or for files. */
function parseSearchResult(result: string): { output: string } {
  const { content, filenames } = recordIn(result);
  if (typeof content === 'string') return { output: content };
  return { output: Array.isArray(filenames) ? filenames.join('\n') : result };
}

export function extractOverlayData({ toolName = '', toolInput, content = '' }: ActivityItem): OverlayData {
  const tool = toolName.toLowerCase();
  if (tool === 'read') {
    return {
      type: 'code',
      filePath: String(toolInput?.file_path ?? toolInput?.path ?? ''),
      ...parseReadResult(content),
    };
  }
  if (tool === 'bash') return { type: 'terminal', ...parseBashResult(content) };
  if (tool === 'grep' || tool === 'glob') return { type: 'terminal', ...parseSearchResult(content) };
  // Comes before the check for prose, so a web tool that answers with JSON gets the tree and not
  // Markdown.
  const data = parseJsonTree(content);
  if (data) return { type: 'json', data };
  const isProse = ['webfetch', 'websearch', 'task', 'agent'].includes(tool);
  return isProse ? { type: 'markdown', content } : { type: 'terminal', output: content };
}

/**
 * Matches whole lines, each with an absolute path that ends in a picture's extension: "[Image
 * saved: /tmp/a.png (12 KB)]" gives "/tmp/a.png". The g flag is required by matchAll, and m lets
 * every line count.
 */
const SAVED_PICTURE =
  /^(?:\[Image saved: |File: )(\/.+?|[a-z]:\\.+?)(?<=\.(?:png|jpe?g|gif|webp|svg))(?: \([^()]+\)\])?$/gim;

/** The pictures that a tool has answered with: the server keeps them as files and names these in their place. */
export const picturesIn = (result: string): string[] => [...result.matchAll(SAVED_PICTURE)].map(([, path]) => path!);

interface OverlayCard {
  kind: 'input' | 'output';
  titleKey: 'activity.input' | 'activity.output' | 'activity.whyBlocked' | 'common.error';
  textToCopy?: string;
}

/** A call that has said nothing yet has only its input. */
export function extractOverlayCards(activity: ActivityItem): OverlayCard[] {
  const input: OverlayCard = { kind: 'input', titleKey: 'activity.input' };
  if (!activity.content) return [input];
  const setback = setbackOf(activity);
  // Used only if the call has an error. One that was blocked or refused gets a title that asks
  // why, others the general one.
  const failureKey = setback === 'blocked' || setback === 'refused' ? 'activity.whyBlocked' : 'common.error';
  return [
    input,
    { kind: 'output', titleKey: activity.error ? failureKey : 'activity.output', textToCopy: activity.content },
  ];
}
