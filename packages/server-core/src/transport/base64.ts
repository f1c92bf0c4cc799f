/** Base64 for windows and servers alike: each platform's own codec where it has one, since payloads can be large. */
type NodeBuffer = Uint8Array<ArrayBuffer> & { toString(encoding: 'base64'): string };
interface NodeBufferClass {
  from(data: ArrayBufferLike, offset: number, length: number): NodeBuffer;
  from(text: string, encoding: 'base64'): NodeBuffer;
}
const NodeBuffer = (globalThis as { Buffer?: NodeBufferClass }).Buffer;
/** Newer browsers have this; it is ten times faster than the loop below. */
const { fromBase64 } = Uint8Array as { fromBase64?: (text: string) => Uint8Array<ArrayBuffer> };

// A call with more arguments than this overflows the stack in some browsers.
const SLICE = 0x8000;

export function bytesToBase64(bytes: Uint8Array): string {
  if (NodeBuffer) return NodeBuffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64');
  let binary = '';
  for (let start = 0; start < bytes.length; start += SLICE) {
    binary += String.fromCharCode(...bytes.subarray(start, start + SLICE));
  }
  return btoa(binary);
}

/** Fails on text that is no base64 where the platform's codec does. */
export function base64ToBytes(text: string): Uint8Array<ArrayBuffer> {
  if (NodeBuffer) {
    const buffer = NodeBuffer.from(text, 'base64');
    // Small buffers are cut from a shared pool, whose other bytes are none of the receiver's business.
    return buffer.byteLength === buffer.buffer.byteLength ? new Uint8Array(buffer.buffer) : new Uint8Array(buffer);
  }
  if (fromBase64) return fromBase64.call(Uint8Array, text);
  const binary = atob(text);
  const bytes = new Uint8Array(binary.length);
  for (let index = 0; index < binary.length; index++) bytes[index] = binary.charCodeAt(index);
  return bytes;
}
