import { cpSync, existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join, resolve } from 'node:path';
import tailwindcss from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import { defineConfig, type Plugin } from 'vite';
import { atomRegistration } from './scripts/atom-registration.ts';
import { buildBridge } from './scripts/build-bridge.ts';

const root = resolve(import.meta.dirname, 'src/renderer');
const sharedConfig = resolve(import.meta.dirname, '../../packages/shared/src/config');

const DEV_SERVER_PORT = 5173;

/** Loaded apart from the main page, and still what most windows show first. */
const CANVAS_MODULE = '/AirSurface.tsx';

/**
 * What every page starts with. The browser reads, decodes and restores one file while the next is still on its way;
 * for a single large one it would wait with nothing to do.
 */
const START_FILES: Record<string, RegExp> = {
  'start-react': /node_modules[/\\](react|react-dom|scheduler)[/\\]/,
  'start-widgets': /node_modules[/\\](@base-ui|@floating-ui)[/\\]/,
  'start-libraries': /node_modules[/\\]|[/\\]locales[/\\]/,
  start: /./,
};

/**
 * The browser keeps compiled only what has run when a file has loaded, and at every start would compile the two
 * thousand functions of the first screen anew, one by one. This first line has it compile and keep the whole file.
 */
const COMPILE_WHOLE = '//# allFunctionsCalledOnLoad';

/** Our own modules behind the canvas. */
const canvasModules = new Set<string>();

function findCanvasModules(): Plugin {
  return {
    name: 'velto:canvas-modules',
    apply: 'build',
    buildEnd() {
      canvasModules.clear();
      for (const id of this.getModuleIds()) if (id.endsWith(CANVAS_MODULE)) canvasModules.add(id);
      for (const id of canvasModules) {
        for (const needed of this.getModuleInfo(id)?.importedIds ?? []) {
          if (!/[/\\]node_modules[/\\]/.test(needed)) canvasModules.add(needed);
        }
      }
    },
  };
}

/** Every page shell of the renderer folder is an entry of the build, but for the developers' own. */
function pageEntries(): string[] {
  return existsSync(root)
    ? readdirSync(root)
        .filter((name) => name.endsWith('.html') && name !== 'playground.html')
        .map((name) => join(root, name))
    : [];
}

/** What starts a page stays out of the file that the pages share, or each page would start all the others too. */
const isShared = (id: string) => !/(\.html|[/\\]main\.tsx)$/.test(id);

/** The bridge is built with the pages, since it runs in them; the main process injects it from its own file. */
function bridgeScript(): Plugin {
  return {
    name: 'velto:bridge',
    apply: 'build',
    async closeBundle() {
      writeFileSync(resolve(import.meta.dirname, 'dist/bridge.js'), await buildBridge());
    },
  };
}

/** The browser heeds that line only above all code, and the build writes its list of lazy files above every banner. */
function compileWholeFirst(): Plugin {
  return {
    name: 'velto:compile-whole-first',
    apply: 'build',
    generateBundle: {
      order: 'post',
      handler(_options, bundle) {
        const line = `${COMPILE_WHOLE}\n`;
        for (const file of Object.values(bundle)) {
          if (file.type === 'chunk' && file.name in START_FILES) file.code = line + file.code.replace(line, '');
        }
      },
    },
  };
}

/**
 * The main page holds its own style sheet: to fetch it takes as long as all else until something can be drawn. It stands
 * at the page's end, behind the first field, which people write in meanwhile.
 */
function stylesInPage(): Plugin {
  return {
    name: 'velto:styles-in-page',
    apply: 'build',
    generateBundle: {
      order: 'post',
      handler(_options, bundle) {
        const page = bundle['index.html'];
        if (page?.type !== 'asset') return;
        let sheets = '';
        const rest = String(page.source).replace(/<link rel="stylesheet"[^>]* href="\.\/([^"]+)">/g, (link, name) => {
          const styles = bundle[name];
          if (styles?.type !== 'asset') return link;
          const text = String(styles.source).replaceAll('url(./', 'url(./assets/');
          // What is loaded later looks for the link, and would add the sheet once more.
          sheets += `<style>${text}</style>${link.replace('<link', '<link disabled')}`;
          return '';
        });
        page.source = rest.replace('</body>', () => `${sheets}</body>`);
      },
    },
  };
}

/** A pane's browser begins with this while it gets to know the pane's page. */
const EMPTY_PAGE = '<!doctype html><meta name="color-scheme" content="light dark"><title>Velto</title>';

/** The main page loads while the engines start, and the canvas with it. */
function canvasAhead(): Plugin {
  const folder = resolve(import.meta.dirname, 'dist/renderer');
  const canvasFiles = new Set<string>();
  return {
    name: 'velto:canvas-ahead',
    apply: 'build',
    generateBundle(_options, bundle) {
      const chunks = Object.values(bundle).filter((file) => file.type === 'chunk');
      const surface = chunks.find(({ moduleIds }) => moduleIds.some((id) => id.endsWith(CANVAS_MODULE)));
      canvasFiles.clear();
      if (surface) canvasFiles.add(surface.fileName);
      for (const name of canvasFiles) {
        for (const needed of chunks.find(({ fileName }) => fileName === name)?.imports ?? []) canvasFiles.add(needed);
      }
    },
    closeBundle() {
      const page = join(folder, 'index.html');
      const links = [...canvasFiles].map((name) => `<link rel="modulepreload" crossorigin href="./${name}">`);
      writeFileSync(page, readFileSync(page, 'utf8').replace('</body>', `${links.join('')}</body>`));
      writeFileSync(join(folder, 'start.html'), EMPTY_PAGE);
    },
  };
}

/** The PDF viewer asks for character maps and picture decoders by their names. It runs no scripts of a document. */
function pdfData(): Plugin {
  const library = dirname(createRequire(import.meta.url).resolve('pdfjs-dist/package.json'));
  return {
    name: 'velto:pdf-data',
    apply: 'build',
    writeBundle({ dir = '' }) {
      const filter = (path: string) => !/quickjs/i.test(path);
      for (const name of ['cmaps', 'wasm'])
        cpSync(join(library, name), join(dir, 'pdf', name), { recursive: true, filter });
    },
  };
}

export default defineConfig({
  root,
  base: './',
  envPrefix: 'RENDERER_',
  plugins: [
    react(),
    tailwindcss(),
    atomRegistration(),
    compileWholeFirst(),
    stylesInPage(),
    bridgeScript(),
    findCanvasModules(),
    canvasAhead(),
    pdfData(),
  ],
  resolve: {
    alias: [
      { find: /^@\//, replacement: `${root}/` },
      { find: /^@config\//, replacement: `${sharedConfig}/` },
    ],
    // A second copy of the framework breaks every hook of the components that use it.
    dedupe: ['react', 'react-dom', 'jotai'],
  },
  // Workers load the grammars they need, which only modules can do.
  worker: { format: 'es' },
  build: {
    outDir: resolve(import.meta.dirname, 'dist/renderer'),
    emptyOutDir: true,
    target: 'esnext',
    sourcemap: true,
    chunkSizeWarningLimit: 4000,
    rollupOptions: {
      input: pageEntries(),
      onwarn(warning, warn) {
        // Libraries' words to a compiler that we don't use; a first start would print them as if something were wrong.
        const isForCompiler = warning.code === 'MODULE_LEVEL_DIRECTIVE' && warning.id?.includes('node_modules');
        if (!isForCompiler) warn(warning);
      },
      output: {
        codeSplitting: {
          groups: [
            // Left alone, whatever the first page shares with a lazy one is a file of its own: 150 requests at each
            // start.
            ...Object.entries(START_FILES).map(([name, modules]) => ({
              name,
              tags: ['$initial' as const],
              test: (id: string) => isShared(id) && modules.test(id),
            })),
            // What the canvas shares with others comes at each start too, and would be forty files. Apart from small ones,
            // nobody gets more than they use.
            {
              name: 'canvas-shared',
              test: (id: string) => canvasModules.has(id),
              minShareCount: 2,
              entriesAware: true,
              entriesAwareMergeThreshold: 50_000,
            },
            // The same goes for each icon that two lazy pages share.
            { name: 'icons', test: /node_modules[/\\]lucide-react[/\\]/ },
          ],
        },
        // Some would name all pages that share them.
        chunkFileNames: ({ name }) => `assets/${name.split('~')[0]}-[hash].js`,
        // One other letter in a file, and the browser holds and decodes all of it at two bytes a letter.
        minify: { compress: true, mangle: true, codegen: { asciiOnly: true } },
        postBanner: ({ name }) => (name in START_FILES ? COMPILE_WHOLE : ''),
      },
    },
  },
  // Found ahead, or the playground's first visit would fail on libraries that are prepared while it loads.
  // The search doesn't look into workers, where the highlighter lives.
  optimizeDeps: { entries: ['*.html'], include: ['shiki', 'shiki/engine/javascript'] },
  server: { port: DEV_SERVER_PORT, strictPort: true, open: false },
});
