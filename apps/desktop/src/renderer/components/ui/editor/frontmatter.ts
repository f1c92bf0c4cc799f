/** What a skill's reader takes for its header. Left in the text, the header would be edited as a heading. */
const FRONT_MATTER = /^\uFEFF?---[ \t]*\r?\n[\s\S]*?\n---[ \t]*(?:\r?\n|$)/;

export const isMarkdown = (path: string): boolean => /\.(md|markdown|mdx)$/i.test(path);

/** The two halves give the text again, byte for byte. */
export function splitFrontmatter(raw: string): [front: string, body: string] {
  const front = FRONT_MATTER.exec(raw)?.[0] ?? '';
  return [front, raw.slice(front.length)];
}

/** Front matter at the very end of a file may lack its line end, and would run into a body that is added. */
export const joinFrontmatter = (front: string, body: string): string =>
  front && body && !front.endsWith('\n') ? `${front}\n${body}` : front + body;
