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

/** Whether all is known to be stored. */
export async function saveBeforeClose(): Promise<boolean> {
  const late = Promise.withResolvers<boolean[]>();
  const timer = setTimeout(() => late.resolve([false]), PATIENCE_MS);
  const saves = [...keepers].map(async (keeper) => keeper()).map((saved) => saved.catch(() => false));
  const outcomes = await Promise.race([Promise.all(saves), late.promise]);
  clearTimeout(timer);
  return outcomes.every(Boolean);
}
