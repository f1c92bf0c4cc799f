// Joins our own modules of the main process. What is imported dynamically stays a file of its own, and libraries stay
// where they are installed, so the bundle behaves as the sources do. The coding agent is mostly one library of 1500
// modules, which is joined with it.
import { readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { isBuiltin } from 'node:module';
import { basename, join, relative, resolve } from 'node:path';
import { BUNDLE_FOLDER, BUNDLES, findCurrentBundle, recordOf, versionOf } from '@velto/shared/utils/bundle';
import { build, transform, type Plugin } from 'esbuild';

const ROOT = resolve(import.meta.dirname, '../../..');
/**
 * What a start needs. Zod alone is a hundred modules; its schemas work with the copy that other libraries load. Others
 * come in the older format, of which Node reads each file twice.
 */
const JOINED = /^(@velto\/|zod$|zod\/|ws$|i18next$|croner$|shell-quote$)/;
/** An instance that still runs loads further files of the bundle that it started with. */
const KEEP_OLD_MS = 7 * 24 * 3_600_000;

/** The bundle names every file from its own folder, so that it still works in a release. */
const fromBundle = (path: string) => relative(BUNDLE_FOLDER, path).replaceAll('\\', '/');
const PLACE_OF = `
import { dirname as __dirnameOf } from 'node:path';
import { fileURLToPath as __pathOf } from 'node:url';
function __placeOf(path) {
  const url = new URL(path, import.meta.url).href;
  return { url, filename: __pathOf(url), dirname: __dirnameOf(__pathOf(url)), main: false };
}`;
/** What older libraries expect. */
const REQUIRE = `
import { createRequire as __requireFrom } from 'node:module';
const require = __requireFrom(import.meta.url);`;
/** Reads a file beside itself. */
const UNJOINED = '@silvia-odwyer/photon-node';
const PLACE_MEMBERS = ['dirname', 'filename', 'url', 'main'];
/**
 * Each has members that load a further part of Node when they are read, and an import reads them all: for that of
 * `node:http` the browser's start waited as long as for everything else. Those members can't be imported by name.
 */
const LOADING_MORE = new Set(['node:http', 'node:util', 'node:fs']);
const LAZY = 'lazy';

const librariesStay: Plugin = {
  name: 'libraries-stay',
  setup(bundler) {
    bundler.onResolve({ filter: /^[^./]/ }, async ({ path, kind, resolveDir, pluginData }) => {
      if (pluginData || kind === 'entry-point' || JOINED.test(path)) return undefined;
      // One of Node's own modules is not loaded for code that the bundle leaves out.
      if (isBuiltin(path)) {
        const isLazy = LOADING_MORE.has(path) && kind === 'import-statement';
        return isLazy ? { path, namespace: LAZY } : { path, external: true, sideEffects: false };
      }
      const found = await bundler.resolve(path, { kind, resolveDir, pluginData: true });
      // The bundle's folder sees only the libraries at the root, not a package's own version of one.
      const isNested = found.path.startsWith(ROOT) && !found.path.startsWith(join(ROOT, 'node_modules'));
      return { path: isNested ? fromBundle(found.path) : path, external: true };
    });
    bundler.onLoad({ filter: /./, namespace: LAZY }, ({ path }) => {
      const members = Object.entries(Object.getOwnPropertyDescriptors(process.getBuiltinModule(path)!));
      const names = members.flatMap(([name, { get }]) => (get || name === 'default' ? [] : [name]));
      const module = `process.getBuiltinModule('${path}')`;
      return { contents: `export const { ${names.join()} } = ${module};\nexport default ${module};` };
    });
  },
};

const isLibrary = (path: string) => /[/\\]node_modules[/\\]/.test(path);

/** Modules find scripts and resources from where their source lies. */
const modulesKeepTheirPlace = (sources: Record<string, string>): Plugin => ({
  name: 'modules-keep-their-place',
  setup(bundler) {
    bundler.onLoad({ filter: /./ }, async ({ path }) => {
      // Noted before reading: an edit during the build must make the bundle stale. A library changes with the lock file.
      if (!isLibrary(path)) sources[path] = versionOf(path);
      const text = readFileSync(path, 'utf8');
      if (!/\.[jt]s$/.test(path) || !text.includes('import.meta')) return undefined;
      const define = PLACE_MEMBERS.map((name) => [`import.meta.${name}`, `__place.${name}`]);
      const tsconfigRaw = { compilerOptions: { verbatimModuleSyntax: true } };
      const { code } = await transform(text, { loader: 'ts', define: Object.fromEntries(define), tsconfigRaw });
      return { contents: `const __place = __placeOf(${JSON.stringify(fromBundle(path))});\n${code}`, loader: 'js' };
    });
  },
});

/** Our checks speak to programs, in English. */
const libraryInEnglish: Plugin = {
  name: 'library-in-english',
  setup(bundler) {
    bundler.onLoad({ filter: /[/\\]zod[/\\]v4[/\\]locales[/\\]index\.js$/ }, () => ({ contents: '' }));
  },
};

async function buildBundle([name, source]: [name: string, source: string]): Promise<void> {
  const isAgent = name === 'pi-agent-server';
  const sources: Record<string, string> = {};
  for (const path of [import.meta.filename, join(ROOT, 'package-lock.json')]) sources[path] = versionOf(path);
  const { metafile } = await build({
    absWorkingDir: ROOT,
    entryPoints: [`./${source}`],
    outdir: BUNDLE_FOLDER,
    entryNames: '[name]-[hash]',
    outExtension: { '.js': '.mjs' },
    bundle: true,
    minifyWhitespace: true,
    minifySyntax: true,
    legalComments: 'none',
    lineLimit: 120,
    splitting: true,
    format: 'esm',
    platform: 'node',
    conditions: [],
    external: [UNJOINED],
    banner: { js: PLACE_OF + REQUIRE },
    metafile: true,
    logLevel: 'error',
    plugins: [...(isAgent ? [] : [librariesStay]), libraryInEnglish, modulesKeepTheirPlace(sources)],
  });
  const outputs = Object.entries(metafile.outputs);
  const entry = join(ROOT, outputs.find(([, { entryPoint }]) => entryPoint === source)![0]);
  const files = outputs.map(([path]) => basename(path));
  writeFileSync(recordOf(name), JSON.stringify({ entry, files, sources }));
}

// A running application takes a new record of its own bundle for an update.
const isStale = ([name]: [string, string]) => !findCurrentBundle(recordOf(name));
await Promise.all(Object.entries(BUNDLES).filter(isStale).map(buildBundle));

const records = Object.keys(BUNDLES).map(recordOf);
const filesOf = (record: string) => (JSON.parse(readFileSync(record, 'utf8')) as { files: string[] }).files;
const current = new Set(records.flatMap((record) => [basename(record), ...filesOf(record)]));
for (const name of readdirSync(BUNDLE_FOLDER)) {
  const path = join(BUNDLE_FOLDER, name);
  if (!current.has(name) && Date.now() - statSync(path).mtimeMs > KEEP_OLD_MS) rmSync(path);
}
