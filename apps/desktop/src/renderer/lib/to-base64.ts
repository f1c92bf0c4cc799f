/** Newer browsers have `toBase64`, which holds up the page half as long as a reader. */
export async function toBase64(file: File): Promise<string> {
  if ('toBase64' in Uint8Array.prototype) {
    const bytes = new Uint8Array(await file.arrayBuffer()) as Uint8Array & { toBase64: () => string };
    return bytes.toBase64();
  }
  const { promise, resolve, reject } = Promise.withResolvers<string>();
  const reader = new FileReader();
  reader.addEventListener('load', () => resolve(String(reader.result).replace(/^[^,]*,/, '')));
  reader.addEventListener('error', () => reject(reader.error ?? new Error('The file could not be read')));
  reader.readAsDataURL(file);
  return promise;
}
