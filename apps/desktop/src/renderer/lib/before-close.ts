/** Less than the main process waits for a window's answer. */
const PATIENCE_MS = 2000;

/** Saves what it can. False or a failure says that something of the user's would go with the window. */
type Keeper = () => boolean | Promise<boolean>;

const keepers = new Set<Keeper>();

/** For everything that holds input which may not be stored yet. */
export function beforeClose(keeper: Keeper): () => void {
  keepers.add(keeper);
  return () => void keepers.delete(keeper);
}

async function saveAll(): Promise<boolean> {
  const saves = [...keepers].map(async (keeper) => keeper()).map((saved) => saved.catch(() => false));
  return (await Promise.all(saves)).every(Boolean);
}

/** Whether all is known to be stored. */
export async function saveBeforeClose(): Promise<boolean> {
  const late = Promise.withResolvers<boolean>();
  const timer = setTimeout(() => late.resolve(false), PATIENCE_MS);
  // What one of them has finished, as a dictation its text, may be for another to store.
  const saved = saveAll().then((isSaved) => isSaved && saveAll());
  const isStored = await Promise.race([saved, late.promise]);
  clearTimeout(timer);
  return isStored;
}
