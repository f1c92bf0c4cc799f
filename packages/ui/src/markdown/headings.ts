export interface MarkdownHeading {
  /** With its inline marks. */
  text: string;
  level: number;
  /** From 1. */
  line: number;
}

/** A "#" in a fenced block is a comment, and no heading. */
export function findHeadings(content: string): MarkdownHeading[] {
  let openFence: string | undefined;
  return content.split('\n').flatMap((source, index) => {
    const fence = /^ {0,3}(`{3,}|~{3,})/.exec(source)?.[1];
    if (!openFence) openFence = fence;
    else if (fence?.startsWith(openFence)) openFence = undefined;
    const [, marks, text] = /^(#{1,6})\s+(.+)/.exec(source) ?? [];
    return openFence || !marks || !text ? [] : { text, level: marks.length, line: index + 1 };
  });
}
