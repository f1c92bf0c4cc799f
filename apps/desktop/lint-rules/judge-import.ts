import { posix } from 'node:path';
import { LAYERS } from './layer-table.ts';

const places = Object.entries(LAYERS)
  .flatMap(([name, layer]) => layer.holds.map((path) => ({ name, path })))
  .sort((a, b) => b.path.length - a.path.length);

function layerOf(file: string): string | undefined {
  return places.find(({ path }) => file === path || file.startsWith(`${path}/`) || file.startsWith(`${path}.`))?.name;
}

const reach = (name: string): string[] => [name, ...LAYERS[name]!.standsOn.flatMap(reach)];
const allowed = new Map(
  Object.keys(LAYERS).map((name) => {
    const values = new Set(reach(name));
    // What the protocol only names must not become visible to all that stand on it.
    const lent = [...values].filter((below) => below === name || below !== 'protocol');
    const types = lent.flatMap((below) => LAYERS[below]!.types ?? []).flatMap(reach);
    return [name, { values, types: new Set([...values, ...types]) }];
  }),
);

/** The file of ours that an import names; undefined for a library. */
function targetOf(file: string, source: string): string | undefined {
  if (source.includes('/node_modules/')) return undefined;
  if (source.startsWith('.')) return posix.join(posix.dirname(file), source);
  if (source.startsWith('@/')) return `apps/desktop/src/renderer/${source.slice(2)}`;
  const [scope, name, ...rest] = source.split('/');
  if (scope !== '@velto') return undefined;
  return posix.join(name === 'desktop' ? 'apps/desktop' : `packages/${name}`, 'src', ...rest);
}

/** Tests and their fixtures put together what the product keeps apart. */
const isTest = (file: string) => /(\.test|[-/]fixtures?)\.tsx?$/.test(file);
const isData = (file: string) => /\/resources\/.*\.(?!ts)\w+(\?.*)?$|\/package\.json$|^package\.json$/.test(file);

/** Why `file`, given from the repository's root, may not import `source`; undefined when it may. */
export function judgeImport(file: string, source: string, kind: 'values' | 'types'): string | undefined {
  const target = targetOf(file, source);
  if (!target || isTest(file) || isData(target)) return undefined;
  const [from, to] = [layerOf(file), layerOf(target)];
  if (!from || !to) return `${from ? target : file} has no layer: give its folder one in lint-rules/layer-table.ts.`;
  if (allowed.get(from)![kind].has(to)) return undefined;
  return `The layer "${from}" may not import ${kind} from "${to}". Move what both need down, or hand it in from above.`;
}
