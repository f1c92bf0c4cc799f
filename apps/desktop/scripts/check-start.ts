// Keeps the start fast while the application grows: a library is loaded before the first window only if it is named
// here. Everything else comes with its first use, by import(), React.lazy or lazyModule.
import { isBuiltin } from 'node:module';
import { resolve } from 'node:path';
import { build, type Metafile, type Plugin } from 'esbuild';

const ROOT = resolve(import.meta.dirname, '../../..');
const RENDERER = 'apps/desktop/src/renderer';

interface Start {
  entries: string[];
  libraries: string[];
}

const STARTS: Record<string, Start> = {
  'the main process': {
    entries: ['apps/desktop/src/main/launch.ts', 'apps/desktop/src/main/application.ts'],
    libraries: ['croner', 'i18next', 'shell-quote', 'ws', 'zod'],
  },
  'a window': {
    entries: [`${RENDERER}/main.tsx`],
    libraries: [
      '@base-ui/react',
      '@tanstack/react-virtual',
      'clsx',
      'fuzzysort',
      'i18next',
      'jotai',
      'jotai-family',
      'lucide-react',
      'react',
      'react-dom',
      'react-i18next',
      // Reached through the door of the shared components only: the build leaves it to the transcript and the canvas.
      'micromark-core-commonmark',
      'streamdown',
      'tailwind-merge',
    ],
  },
};

const OWN = /^(\.|@\/|@config\/|@velto\/)/;
const ASSET = /\?|\.(css|svg|png|webp|woff2)$/;

const ownCodeOnly: Plugin = {
  name: 'own-code-only',
  setup(bundler) {
    bundler.onResolve({ filter: /./ }, ({ path }) =>
      OWN.test(path) && !ASSET.test(path) ? undefined : { external: true },
    );
  },
};

async function readImports(entries: string[]): Promise<Metafile['inputs']> {
  const { metafile } = await build({
    absWorkingDir: ROOT,
    entryPoints: entries.map((entry) => `./${entry}`),
    tsconfig: 'tsconfig.web.json',
    outdir: 'unwritten',
    write: false,
    bundle: true,
    format: 'esm',
    metafile: true,
    logLevel: 'error',
    plugins: [ownCodeOnly],
  });
  return metafile.inputs;
}

const libraryOf = (path: string) => (isBuiltin(path) ? undefined : /^(@[\w.-]+\/)?\w[\w.-]*/.exec(path)?.[0]);

/** Each library that static imports reach, with the shortest way to it. */
function findLibraries(entries: string[], modules: Metafile['inputs']): Map<string, string[]> {
  const ways = new Map(entries.map((entry) => [entry, [entry]]));
  const libraries = new Map<string, string[]>();
  for (const [module, way] of ways) {
    for (const { path, kind, external } of modules[module]?.imports ?? []) {
      if (kind === 'dynamic-import') continue;
      const library = external && libraryOf(path);
      if (library && !libraries.has(library)) libraries.set(library, way);
      if (!external && !ways.has(path)) ways.set(path, [...way, path]);
    }
  }
  return libraries;
}

for (const [name, { entries, libraries }] of Object.entries(STARTS)) {
  for (const [library, way] of findLibraries(entries, await readImports(entries))) {
    if (libraries.includes(library)) continue;
    console.error(`The start of ${name} would wait for "${library}":\n  ${way.join('\n  → ')}`);
    process.exitCode = 1;
  }
}
if (process.exitCode) {
  console.error('Make one of these imports dynamic. Only what the first screen needs is added to check-start.ts.');
}
