export const MAX_DOWNLOAD_SIZE = 500 * 1024 * 1024;
const SNIFFED_BYTES = 8192;

export const BINARY_MIME_PREFIXES = [
  'image/',
  'audio/',
  'video/',
  'application/pdf',
  'application/zip',
  'application/gzip',
  'application/octet-stream',
];

/** The first bytes in hexadecimal digits, and the extension that they stand for. */
export const MAGIC_SIGNATURES: readonly (readonly [string, string])[] = [
  ['25504446', '.pdf'],
  ['89504e47', '.png'],
  ['ffd8ff', '.jpg'],
  ['47494638', '.gif'],
  ['504b0304', '.zip'],
  ['52617221', '.rar'],
  ['1f8b', '.gz'],
  ['424d', '.bmp'],
  ['494433', '.mp3'],
  ['fffb', '.mp3'],
  ['52494646', '.wav'],
  ['4f676753', '.ogg'],
  ['664c6143', '.flac'],
];

const WEBP = Buffer.from('WEBP').toString('hex');

export const MIME_TO_EXT: ReadonlyMap<string, string> = new Map(
  Object.entries({
    'application/pdf': '.pdf',
    'application/zip': '.zip',
    'application/gzip': '.gz',
    'application/x-gzip': '.gz',
    'application/x-tar': '.tar',
    'application/x-rar-compressed': '.rar',
    'application/x-7z-compressed': '.7z',
    'image/png': '.png',
    'image/jpeg': '.jpg',
    'image/gif': '.gif',
    'image/webp': '.webp',
    'image/svg+xml': '.svg',
    'image/x-icon': '.ico',
    'image/bmp': '.bmp',
    'image/tiff': '.tiff',
    'audio/mpeg': '.mp3',
    'audio/wav': '.wav',
    'audio/ogg': '.ogg',
    'audio/flac': '.flac',
    'video/mp4': '.mp4',
    'video/webm': '.webm',
    'video/quicktime': '.mov',
    'video/x-msvideo': '.avi',
    'application/msword': '.doc',
    'application/vnd.openxmlformats-officedocument.wordprocessingml.document': '.docx',
    'application/vnd.ms-excel': '.xls',
    'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet': '.xlsx',
    'application/vnd.ms-powerpoint': '.ppt',
    'application/vnd.openxmlformats-officedocument.presentationml.presentation': '.pptx',
    'application/octet-stream': '.bin',
  }),
);

/** Without its parameters, in small letters. */
export const baseMimeType = (mimeType: string): string => mimeType.toLowerCase().split(';')[0]!.trim();

export function looksLikeBinary(bytes: Uint8Array): boolean {
  // Many begin with pages of plain text.
  if (detectExtensionFromMagic(bytes) === '.pdf') return true;
  // Bytes from 128 on are how UTF-8 writes most scripts.
  const ascii = bytes.subarray(0, SNIFFED_BYTES).filter((byte) => byte < 128);
  const unprintable = ascii.filter((byte) => byte < 9 || (byte > 13 && byte < 32));
  return ascii.includes(0) || unprintable.length > ascii.length / 10;
}

export function detectExtensionFromMagic(bytes: Uint8Array): string {
  if (bytes.length < 8) return '';
  const start = Buffer.from(bytes.subarray(0, 12)).toString('hex');
  const extension = MAGIC_SIGNATURES.find(([signature]) => start.startsWith(signature))?.[1] ?? '';
  // These pictures come in the container of sounds, and as a sound no agent could look at them.
  return extension === '.wav' && start.endsWith(WEBP) ? '.webp' : extension;
}

export function getMimeExtension(mimeType?: string | null, bytes?: Uint8Array): string {
  const extension = MIME_TO_EXT.get(baseMimeType(mimeType ?? ''));
  if (extension && extension !== '.bin') return extension;
  return bytes ? detectExtensionFromMagic(bytes) : '';
}

/** The bytes don't tell an office file from an archive, and say nothing of a drawing or a film. */
export function chooseExtension(bytes: Uint8Array, mimeType?: string | null): string {
  const found = detectExtensionFromMagic(bytes);
  return found && found !== '.zip' ? found : getMimeExtension(mimeType) || found || '.bin';
}

export const isBinaryMime = (mimeType: string): boolean =>
  BINARY_MIME_PREFIXES.some((prefix) => baseMimeType(mimeType).startsWith(prefix));

export function formatBytes(count: number): string {
  if (count < 1024) return `${count} B`;
  const power = Math.min(3, Math.floor(Math.log2(count) / 10));
  return `${(count / 1024 ** power).toFixed(1)} ${['KB', 'MB', 'GB'][power - 1]}`;
}

/** "PNG" for ".png". */
export const typeLabel = (extension: string): string => extension.slice(1).toUpperCase() || 'unknown';
