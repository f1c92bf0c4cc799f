import { readAnswer } from '@velto/shared/air/spec';

const FENCE = /^ {0,3}(?:`{3,}|~{3,})/;
/** Of a link or a note, which the text before it may name. */
const DEFINITION = /^ {0,3}\[[^\]]+\]:/m;

/** What an answer says before and after the page, component or script that its block shows by itself. */
export function proseAround(answer: string): { before: string; after: string } {
  const { artefact, code } = readAnswer(answer);
  const source = (artefact ?? code)?.source.split('\n');
  const lines = answer.split(/\r?\n/);
  const opensSource = (line: string, at: number) =>
    FENCE.test(line) &&
    source?.every((wanted, offset) => lines[at + 1 + offset] === wanted) &&
    FENCE.test(lines[at + 1 + source.length] ?? '');
  const start = lines.findIndex(opensSource);
  if (!source || start < 0) return { before: answer, after: '' };
  const before = lines.slice(0, start).join('\n').trim();
  const after = lines
    .slice(start + source.length + 2)
    .join('\n')
    .trim();
  return DEFINITION.test(after) ? { before: `${before}\n\n${after}`, after: '' } : { before, after };
}
