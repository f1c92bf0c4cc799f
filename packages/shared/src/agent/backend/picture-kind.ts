/** The pictures that models take, and how each begins in base64. */
const BEGINNINGS = {
  'image/png': 'iVBORw0K',
  'image/jpeg': '/9j/',
  'image/gif': 'R0lGOD',
  'image/webp': 'UklGR',
} as const;

type PictureKind = keyof typeof BEGINNINGS;

const KINDS = Object.keys(BEGINNINGS) as PictureKind[];

/** Undefined for what models don't take. */
export function mapImageMediaType(mimeType = ''): PictureKind | undefined {
  const name = mimeType.toLowerCase().replace(/^image\/jpg$/, 'image/jpeg');
  return KINDS.find((kind) => kind === name);
}

/**
 * Renamed or made smaller, a picture is of another kind than its name says. Some providers refuse a wrong label, and
 * with it every later message of the chat.
 */
export const kindOfPicture = (base64: string, mimeType?: string): PictureKind | undefined =>
  KINDS.find((kind) => base64.startsWith(BEGINNINGS[kind])) ?? mapImageMediaType(mimeType);
