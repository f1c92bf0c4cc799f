import { relative, resolve } from 'node:path';
import { normalizePath, parseAst, type Plugin } from 'vite';

const RENDERER = resolve(import.meta.dirname, '../src/renderer');
const CACHE_MODULE = normalizePath(resolve(RENDERER, 'lib/page-setup/atom-cache.ts'));
/** Of what makes an atom, or of what holds one. */
const ATOM_NAME = /^atom(Family|With\w+)?$|Atom(Family)?$/;

function findAtoms(code: string) {
  return parseAst(code)
    .body.map((node) => (node.type === 'ExportNamedDeclaration' ? node.declaration : node))
    .flatMap((node) => (node?.type === 'VariableDeclaration' ? node.declarations : []))
    .flatMap(({ id, init }) => {
      if (id.type !== 'Identifier' || init?.type !== 'CallExpression' || init.callee.type !== 'Identifier') return [];
      const isAtom = ATOM_NAME.test(init.callee.name) || ATOM_NAME.test(id.name);
      return isAtom ? [{ name: id.name, start: init.start, end: init.end }] : [];
    });
}

/** Wraps the atoms that a module defines at its top. No line moves, so the source map stays good. */
export function registerAtoms(code: string, module: string): string {
  let changed = code;
  for (const { name, start, end } of findAtoms(code).toReversed()) {
    const call = `__registerAtom(${JSON.stringify(module)}, "${name}", ${changed.slice(start, end)})`;
    changed = changed.slice(0, start) + call + changed.slice(end);
  }
  if (changed === code) return code;
  return `${changed}\nimport { registerAtom as __registerAtom } from ${JSON.stringify(CACHE_MODULE)};\n`;
}

export function atomRegistration(): Plugin {
  return {
    name: 'velto:atom-registration',
    // By then the types are gone.
    enforce: 'post',
    transform: {
      filter: { id: /\/src\/renderer\/.*\.tsx?$/, code: /[aA]tom/ },
      handler: (code, id) => ({ code: registerAtoms(code, normalizePath(relative(RENDERER, id))), map: null }),
    },
  };
}
