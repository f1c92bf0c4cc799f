interface Labelled {
  debugLabel?: string;
  /** Of a family: tells of each atom that it makes. */
  unstable_listen?: (listener: (event: { param: unknown; atom: Labelled }) => void) => void;
}

const cache = new Map<string, Labelled>();

/**
 * The build passes every atom of a module through here. A module that runs again after a hot reload gets back those it
 * made before: new ones would be empty, and what the store holds would be lost to them.
 */
export function registerAtom<Made extends Labelled>(module: string, name: string, made: Made): Made {
  const key = `${module}#${name}`;
  const known = cache.get(key);
  if (known) return known as Made;
  made.debugLabel = name;
  made.unstable_listen?.(({ param, atom }) => void (atom.debugLabel = `${name}(${String(param)})`));
  cache.set(key, made);
  return made;
}
