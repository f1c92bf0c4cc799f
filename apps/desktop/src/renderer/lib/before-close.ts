/** Less than the main process waits for a window's answer. */
const PATIENCE_MS = 2000;
const ROUNDS = 4;

/** Saves what it can. False or a failure says that something of the user's would go with the window. */
type Keeper = () => boolean | Promise<boolean>;

const keepers = new Set<Keeper>();

/** For everything that holds input which may not be stored yet. */
export function beforeClose(keeper: Keeper): () => void {
  keepers.add(keeper);
  return () => void keepers.delete(keeper);
}

/** For something that would be lost half-way. */
export const holdClose = (saved: Promise<boolean>): Promise<boolean> => saved.finally(beforeClose(() => saved));

async function saveAll(): Promise<boolean> {
  const saves = [...keepers].map(async (keeper) => keeper()).map((saved) => saved.catch(() => false));
  return (await Promise.all(saves)).every(Boolean);
}

/**
 * What one of them has finished may be for another to store: a file that is read joins its message, which waits for its
 * chat to be made and leaves, and its draft would bring it again.
 */
async function saveInTurn(): Promise<boolean> {
  for (let round = 0; round < ROUNDS; round++) if (!(await saveAll())) return false;
  return true;
}

/** Whether all is known to be stored. */
export async function saveBeforeClose(): Promise<boolean> {
  const late = Promise.withResolvers<boolean>();
  const timer = setTimeout(() => late.resolve(false), PATIENCE_MS);
  const isStored = await Promise.race([saveInTurn(), late.promise]);
  clearTimeout(timer);
  return isStored;
}
