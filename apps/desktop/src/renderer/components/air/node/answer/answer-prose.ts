import { readAnswer } from '@velto/shared/air/spec';

const FENCE = /^ {0,3}(?:`{3,}|~{3,})/;

/** An answer without the page, component or script that its block shows by itself. */
export function proseOf(answer: string): string {
  const { artefact, code } = readAnswer(answer);
  const source = (artefact ?? code)?.source.split('\n');
  if (!source) return answer;
  const lines = answer.split(/\r?\n/);
  const opensSource = (line: string, at: number) =>
    FENCE.test(line) &&
    source.every((wanted, offset) => lines[at + 1 + offset] === wanted) &&
    FENCE.test(lines[at + 1 + source.length] ?? '');
  const start = lines.findIndex(opensSource);
  return start < 0
    ? answer
    : lines
        .toSpliced(start, source.length + 2)
        .join('\n')
        .trim();
}
