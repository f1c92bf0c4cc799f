const DIRECTORY_END = 0x06_05_4b_50;
const DEFLATED = 8;
/** A byte can unpack to a thousand, and whatever a piece holds comes at once. */
const PIECE = 2 ** 14;

async function* inflate(packed: Uint8Array<ArrayBuffer>): AsyncGenerator<number> {
  let from = 0;
  const pieces = new ReadableStream<Uint8Array<ArrayBuffer>>({
    pull(stream) {
      stream.enqueue(packed.subarray(from, (from += PIECE)));
      if (from >= packed.length) stream.close();
    },
  });
  const reader = pieces.pipeThrough(new DecompressionStream('deflate-raw')).getReader();
  try {
    for (let read = await reader.read(); !read.done; read = await reader.read()) yield read.value.length;
  } catch {
    // What stands behind the end of a file is the next one.
  } finally {
    await reader.cancel().catch(() => {});
  }
}

/**
 * Whether the files of a ZIP archive unpack to more. They are counted, since the sizes that it states can be untrue and
 * a few megabytes fill the machine's memory.
 */
export async function unpacksToMore(most: number, zip: Uint8Array<ArrayBuffer>): Promise<boolean> {
  const view = new DataView(zip.buffer, zip.byteOffset, zip.length);
  let end = zip.length - 22;
  while (end >= 0 && view.getUint32(end, true) !== DIRECTORY_END) end--;
  if (end < 0) return false;
  let [size, entry] = [0, view.getUint32(end + 16, true)];
  for (let left = view.getUint16(end + 10, true); left > 0; left--) {
    const file = view.getUint32(entry + 42, true);
    const start = file + 30 + view.getUint16(file + 26, true) + view.getUint16(file + 28, true);
    const isDeflated = view.getUint16(file + 8, true) === DEFLATED;
    if (!isDeflated) size += view.getUint32(file + 18, true);
    else for await (const length of inflate(zip.subarray(start))) if ((size += length) > most) return true;
    if (size > most) return true;
    entry +=
      46 + view.getUint16(entry + 28, true) + view.getUint16(entry + 30, true) + view.getUint16(entry + 32, true);
  }
  return false;
}
