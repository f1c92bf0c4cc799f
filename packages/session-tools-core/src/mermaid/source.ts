const linesOf = (text: string) => text.split(/\r?\n/);
const isFence = (line: string) => line.trim() === '---';

export function stripMermaidFrontmatter(code: string): string {
  const [first = '', ...rest] = linesOf(code.trimStart());
  const end = rest.findIndex(isFence);
  if (!isFence(first) || end < 0) return code;
  const body = rest.slice(end + 1);
  return body.join('\n').trimStart();
}

/** From the diagram's first line on: without front matter, and without the comments and directives at the top. */
export function normalizeMermaidSource(code: string): string {
  const lines = linesOf(stripMermaidFrontmatter(code));
  const start = lines.findIndex((line) => line.trim() !== '' && !line.trim().startsWith('%%'));
  return start < 0 ? '' : lines.slice(start).join('\n').trimStart();
}
