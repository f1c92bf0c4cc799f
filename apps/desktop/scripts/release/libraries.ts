/*
 * Finds the installed folders of the libraries that a release needs. It starts from the names that
 * the given folders ask for, looks each up in the nearest `node_modules`, and then follows the
 * manifests of what it found until nothing new appears.
 */
import { existsSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

interface Manifest {
  dependencies?: Record<string, string>;
  optionalDependencies?: Record<string, string>;
  peerDependencies?: Record<string, string>;
  peerDependenciesMeta?: Record<string, { optional?: boolean }>;
}

export const readManifest = (folder: string): Manifest =>
  JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8')) as Manifest;

/**
 * Climbs from `from` to `root`, so a nested copy wins over a shared one. `from` must be `root` or
 * lie below it, as only `root` ends the climb.
 */
function locate(name: string, from: string, root: string): string | undefined {
  const folder = join(from, 'node_modules', name);
  if (existsSync(folder)) return folder;
  return from === root ? undefined : locate(name, dirname(from), root);
}

/**
 * The folders of the libraries that each folder names, and of all that those need, as they are installed here. Native
 * libraries are optional packages, of which npm installs the one for this machine.
 */
export function findLibraries(root: string, wanted: Map<string, string[]>): string[] {
  const found = new Set<string>();
  const add = (name: string, from: string, isRequired: boolean) => {
    if (name.startsWith('@velto/') || name.startsWith('@types/')) return;
    const folder = locate(name, from, root);
    if (folder) found.add(folder);
    else if (isRequired) throw new Error(`${from} needs "${name}", which is not installed`);
  };
  for (const [from, names] of wanted) for (const name of names) add(name, from, true);
  // A `Set` also visits what is added during the loop and holds each folder once, so libraries
  // that need each other end the walk too.
  for (const folder of found) {
    const { dependencies, optionalDependencies, peerDependencies, peerDependenciesMeta } = readManifest(folder);
    const peers = Object.keys(peerDependencies ?? {}).filter((name) => !peerDependenciesMeta?.[name]?.optional);
    // A name listed in both groups counts as optional and may be absent.
    for (const name of Object.keys(dependencies ?? {})) add(name, folder, !optionalDependencies?.[name]);
    for (const name of [...Object.keys(optionalDependencies ?? {}), ...peers]) add(name, folder, false);
  }
  return [...found];
}
