const LINE_KINDS: Record<string, RegExp> = {
  imports: /^(?:import|from|require|use)\b/,
  exports: /^export\b/,
  functions: /^(?:async\s+)?(?:function|const\s+\w+\s*=.*=>|(?:def|fn)\s)/,
  classes: /^(?:class|struct|interface|type)\s/,
  tests: /^(?:(?:describe|it|test)\b|def\s+test_)/,
  comments: /^(?:\/\/|\/\*|#|"""|''')/,
  config: /^["']?\w+["']?\s*[:=]/,
};

const SECTIONS = 4;

export function summarizeSection(lines: readonly string[], start: number, end: number): string {
  const section = lines.slice(start, end).map((line) => line.trim());
  if (section.length === 0) return '(empty)';
  const kinds = Object.entries(LINE_KINDS).filter(([, pattern]) => section.some((line) => pattern.test(line)));
  return kinds.map(([kind]) => kind).join(', ') || 'code/text';
}

/** What each quarter of a file holds, so that the agent can choose a range. */
export function outlineFile(lines: readonly string[]): string[] {
  const size = Math.ceil(lines.length / SECTIONS);
  const outline: string[] = [];
  for (let start = 0; start < lines.length; start += size) {
    const end = Math.min(start + size, lines.length);
    outline.push(`  Lines ${start + 1}-${end}: ${summarizeSection(lines, start, end)}`);
  }
  return outline;
}
