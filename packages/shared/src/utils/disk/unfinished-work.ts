const unfinished = new Set<Promise<unknown>>();

/**
 * For files that are changed in several steps, with other work in between. The end of the application waits for it: cut
 * off, a deleted chat would come back without its pictures, and a saved text would not be there.
 */
export function finishBeforeEnd<T>(work: Promise<T>): Promise<T> {
  unfinished.add(work);
  void work.catch(() => {}).finally(() => unfinished.delete(work));
  return work;
}

export async function fileWorkFinished(): Promise<void> {
  // One piece of work may lead to the next.
  while (unfinished.size > 0) await Promise.allSettled(unfinished);
}
