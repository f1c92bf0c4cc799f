/**
 * Sorts files into kinds of attachment and media types by the ending of their name; the content is
 * not looked at. Tables map each ending to a media type, and the lookups for kind and media type
 * both walk the binary tables in the same order. The attachment record and the tables for single
 * kinds are shared with other modules.
 */
export type AttachmentType = 'image' | 'text' | 'pdf' | 'office' | 'audio' | 'unknown';

export interface FileAttachment {
  type: AttachmentType;
  /** Absolute; for pasted content only a file name. */
  path: string;
  name: string;
  mimeType: string;
  size: number;
  base64?: string;
  text?: string;
  thumbnailBase64?: string;
}

type TypeTable = Readonly<Record<string, string>>;

const IMAGE_TYPES = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.bmp': 'image/bmp',
  '.tiff': 'image/tiff',
  '.tif': 'image/tiff',
  '.ico': 'image/x-icon',
  '.icns': 'image/x-icns',
  '.heic': 'image/heic',
  '.heif': 'image/heif',
  '.svg': 'image/svg+xml',
  '.avif': 'image/avif',
};

/**
 * Lets the compiler refuse an ending that the image table doesn't have.
 */
type ImageExtension = keyof typeof IMAGE_TYPES;

/** The media types of the endings that one place accepts, in the order given. */
export function imageTypesOf(extensions: readonly ImageExtension[]): TypeTable {
  return Object.fromEntries(extensions.map((extension) => [extension, IMAGE_TYPES[extension]]));
}

/** What counts as an image when it is attached. */
export const IMAGE_EXTENSIONS: TypeTable = IMAGE_TYPES;

const PDF_EXTENSIONS: TypeTable = { '.pdf': 'application/pdf' };

export const OFFICE_EXTENSIONS: TypeTable = {
  '.docx': 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  '.xlsx': 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
  '.pptx': 'application/vnd.openxmlformats-officedocument.presentationml.presentation',
  '.doc': 'application/msword',
  '.xls': 'application/vnd.ms-excel',
  '.ppt': 'application/vnd.ms-powerpoint',
};

/**
 * Both .weba and .webm are listed here, so a .webm file counts as audio whatever it holds.
 */
export const AUDIO_EXTENSIONS: TypeTable = {
  '.ogg': 'audio/ogg',
  '.opus': 'audio/ogg',
  '.mp3': 'audio/mpeg',
  '.m4a': 'audio/mp4',
  '.aac': 'audio/aac',
  '.wav': 'audio/wav',
  '.flac': 'audio/flac',
  '.weba': 'audio/webm',
  '.webm': 'audio/webm',
};

const TEXT_NAMES =
  'txt md json js ts tsx jsx py rb go rs java c cpp h css scss html xml yaml yml toml sh bash zsh fish sql graphql env gitignore dockerfile makefile csv log conf ini cfg';

/**
 * Keys get their dot here, to match what getExtension returns.
 */
export const TEXT_EXTENSIONS: TypeTable = Object.fromEntries(
  TEXT_NAMES.split(' ').map((name) => [`.${name}`, 'text/plain']),
);

const BINARY_KINDS = [
  ['image', IMAGE_EXTENSIONS],
  ['pdf', PDF_EXTENSIONS],
  ['office', OFFICE_EXTENSIONS],
  ['audio', AUDIO_EXTENSIONS],
] as const;

/** Lower-cased, with its dot; a name whose only dot comes first (".env") has none. */
export function getExtension(path: string): string {
  // Splits at both kinds of slash, so Windows paths work on any platform. "C:\logs\Old.TAR.GZ"
  // gives "Old.TAR.GZ" and then ".gz".
  const name = path.split(/[\\/]/).at(-1) ?? '';
  const dot = name.lastIndexOf('.');
  return dot > 0 ? name.slice(dot).toLowerCase() : '';
}

/** Whatever is no known binary kind counts as text. */
export function getFileType(path: string): Exclude<FileAttachment['type'], 'unknown'> {
  const extension = getExtension(path);
  // Text endings need no table here, since text is the fallback.
  return BINARY_KINDS.find(([, table]) => Object.hasOwn(table, extension))?.[0] ?? 'text';
}

/**
 * Unlike the kind, an unknown ending is not taken for text: "data.bin" has the kind text but the
 * media type application/octet-stream.
 */
export function getMimeType(path: string): string {
  const extension = getExtension(path);
  const tables = [...BINARY_KINDS.map(([, table]) => table), TEXT_EXTENSIONS];
  return tables.find((table) => Object.hasOwn(table, extension))?.[extension] ?? 'application/octet-stream';
}
