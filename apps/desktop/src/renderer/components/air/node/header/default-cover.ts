const PICTURE = [
  '<svg xmlns="http://www.w3.org/2000/svg" width="1200" height="320">',
  '<linearGradient id="wash" x1="0" y1="0" x2="1" y2="1">',
  '<stop offset="0" stop-color="#8e6bff"/><stop offset="0.5" stop-color="#e07aa8"/><stop offset="1" stop-color="#f2b36b"/>',
  '</linearGradient>',
  '<rect width="1200" height="320" fill="url(#wash)"/>',
  '</svg>',
].join('');

/** For a header that starts with a picture before the user has chosen one. */
export const DEFAULT_COVER = `data:image/svg+xml,${encodeURIComponent(PICTURE)}`;
