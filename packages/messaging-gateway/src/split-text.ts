const SEPARATORS = ['\n\n', '\n', ' '];

/** Cuts a text into chunks of at most `maxLength`: between paragraphs, else lines, else words, else anywhere. */
export function splitText(text: string, maxLength: number): string[] {
  const chunks: string[] = [];
  let rest = text;
  while (rest.length > maxLength) {
    const cut = findCut(rest, maxLength);
    chunks.push(rest.slice(0, cut).trimEnd());
    rest = rest.slice(cut).trimStart();
  }
  chunks.push(rest.trim());
  return chunks.filter(Boolean);
}

function findCut(text: string, maxLength: number): number {
  const head = text.slice(0, maxLength + 2);
  for (const separator of SEPARATORS) {
    const index = head.lastIndexOf(separator, maxLength);
    if (index > 0) return index;
  }
  // Platforms refuse a text that ends in half an emoji.
  const splitsPair = maxLength > 1 && text.codePointAt(maxLength - 1)! > 0xffff;
  return splitsPair ? maxLength - 1 : maxLength;
}
