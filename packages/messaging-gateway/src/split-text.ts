const SEPARATORS = ['\n\n', '\n', ' '];
const FENCE_LINE = /^[ \t]{0,12}(`{3,8})([^`\n]{0,40})$/gm;
/** For the line that closes a code block. */
const CLOSING_ROOM = 9;

interface Fence {
  marker: string;
  language: string;
  /** Where its line begins and ends. */
  start: number;
  end: number;
}

/**
 * Cuts a text into chunks of at most `maxLength`: between paragraphs, else lines, else words, else anywhere. A code
 * block that is cut is closed and opened again, or its rest would be read as markup and the text after it as code.
 */
export function splitText(text: string, maxLength: number): string[] {
  const chunks: string[] = [];
  let rest = text;
  while (rest.length > maxLength) {
    const cut = findCutAroundCode(rest, maxLength);
    const [head, tail] = [rest.slice(0, cut), rest.slice(cut)];
    const fence = findOpenFence(head);
    chunks.push(fence ? `${head}\n${fence.marker}` : head.trimEnd());
    rest = fence ? `${fence.marker}${fence.language}\n${tail.replace(/^\n/, '')}` : tail.trimStart();
  }
  chunks.push(rest.trim());
  return chunks.filter(Boolean);
}

/** The code block in which a text ends. */
function findOpenFence(text: string): Fence | undefined {
  let open: Fence | undefined;
  for (const { 0: line, 1: marker = '', 2: info = '', index } of text.matchAll(FENCE_LINE)) {
    const language = info.trim();
    if (!open) open = { marker, language, start: index, end: index + line.length };
    else if (!language && marker.length >= open.marker.length) open = undefined;
  }
  return open;
}

function findCutAroundCode(text: string, maxLength: number): number {
  const cut = findCut(text, maxLength);
  const fence = findOpenFence(text.slice(0, cut));
  if (!fence) return cut;
  const limit = maxLength - CLOSING_ROOM;
  const hasRoomForCode = fence.end + 2 < limit;
  return hasRoomForCode ? findCut(text, limit, fence.end + 1) : fence.start;
}

function findCut(text: string, maxLength: number, after = 0): number {
  const head = text.slice(0, maxLength + 2);
  for (const separator of SEPARATORS) {
    const index = head.lastIndexOf(separator, maxLength);
    if (index > after) return index;
  }
  // Platforms refuse a text that ends in half an emoji.
  const splitsPair = maxLength > 1 && text.codePointAt(maxLength - 1)! > 0xffff;
  return splitsPair ? maxLength - 1 : maxLength;
}
