/** The bytes of its JSON, without the cost of writing that of all its files. */
export function measureBundle(bundle: unknown): number {
  let ofFiles = 0;
  const rest = JSON.stringify(bundle, (key, value: unknown) => {
    if (key !== 'contentBase64' || typeof value !== 'string') return value;
    ofFiles += value.length;
    return '';
  });
  return Buffer.byteLength(rest) + ofFiles;
}
