const DENSE_FROM_LENGTH = 20_000;
const DENSE_SHARE = 0.7;
/** In pieces: a search for a whole file in Base64 at once overflows the stack. */
const DENSE_RUN = /[A-Za-z0-9+/=]{60,100000}/g;

export function estimateTokens(text: string): number {
  return Math.ceil(text.length / 4);
}

/** Long texts of encoded data (base64 and the like) take far more tokens for their length than words do. */
export function estimateTokensDensityAware(text: string): number {
  if (text.length < DENSE_FROM_LENGTH) return estimateTokens(text);
  let dense = 0;
  for (const [run] of text.matchAll(DENSE_RUN)) dense += run.length;
  return dense / text.length >= DENSE_SHARE ? Math.ceil(text.length / 1.5) : estimateTokens(text);
}
