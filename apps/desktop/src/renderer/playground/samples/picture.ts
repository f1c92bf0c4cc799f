/** A picture that needs no network. */
export function samplePicture(width: number, height: number, from: string, to: string): string {
  // With x1 and y1 left at 0, the gradient runs from the top left corner to the bottom right.
  const gradient = `<linearGradient id="g" x2="1" y2="1"><stop stop-color="${from}"/><stop offset="1" stop-color="${to}"/></linearGradient>`;
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">${gradient}<rect width="100%" height="100%" fill="url(#g)"/></svg>`;
  // Encoding is required: a raw # would start a URL fragment and cut the picture off.
  return `data:image/svg+xml,${encodeURIComponent(svg)}`;
}
