const MIME_EXT_FALLBACK = new Map([
  ['image/jpeg', '.jpg'],
  ['image/png', '.png'],
  ['image/gif', '.gif'],
  ['image/webp', '.webp'],
  ['audio/ogg', '.ogg'],
  ['audio/mpeg', '.mp3'],
  ['audio/mp4', '.m4a'],
  ['video/mp4', '.mp4'],
  ['video/quicktime', '.mov'],
  ['application/pdf', '.pdf'],
  ['text/plain', '.txt'],
]);

/** The ending for a file that came without one. The type may carry parameters, as in "audio/ogg; codecs=opus". */
export const extensionOf = (mimeType = ''): string => MIME_EXT_FALLBACK.get(mimeType.split(';')[0]!) ?? '.bin';
