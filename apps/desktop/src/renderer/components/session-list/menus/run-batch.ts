const AT_ONCE = 16;

interface BatchOptions {
  signal?: AbortSignal;
  onProgress?: (finished: number) => void;
}

/** Goes on after a failure. `left` holds what failed or was not reached, in its order. */
export async function runBatch(
  ids: readonly string[],
  act: (id: string) => Promise<unknown>,
  options: BatchOptions = {},
) {
  const left = new Set(ids);
  let error: unknown;
  const attempt = (id: string) =>
    act(id).then(
      () => left.delete(id),
      (failure: unknown) => (error ??= failure),
    );
  for (let start = 0; start < ids.length && !options.signal?.aborted; start += AT_ONCE) {
    if (start > 0) options.onProgress?.(start);
    await Promise.all(ids.slice(start, start + AT_ONCE).map(attempt));
  }
  return { left: [...left], error };
}
