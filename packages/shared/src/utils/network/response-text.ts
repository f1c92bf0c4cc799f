/** Reads an answer until it is longer than `maxLength`, so that an endless one can't fill the memory. */
export async function readResponseText(response: Response, maxLength: number): Promise<string> {
  let text = '';
  for await (const chunk of response.body?.pipeThrough(new TextDecoderStream()) ?? []) {
    text += chunk;
    if (text.length > maxLength) break;
  }
  return text;
}

/** `fetch` says only "fetch failed", and keeps what happened in the cause. */
export function describeFetchFailure(error: unknown): string {
  if (!(error instanceof Error)) return 'Unknown error';
  const cause = error.cause instanceof Error && error.cause.message;
  return cause ? `${error.message}: ${cause}` : error.message || 'Unknown error';
}
