import { existsSync, readdirSync } from 'node:fs';
import { join, resolve } from 'node:path';
import tailwindcss from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';

const root = resolve(import.meta.dirname, 'src/renderer');
const sharedConfig = resolve(import.meta.dirname, '../../packages/shared/src/config');

export const DEV_SERVER_PORT = 5173;

/** Every page shell of the renderer folder is an entry of the build. */
function pageEntries(): string[] {
  return existsSync(root)
    ? readdirSync(root)
        .filter((name) => name.endsWith('.html'))
        .map((name) => join(root, name))
    : [];
}

export default defineConfig({
  root,
  base: './',
  envPrefix: 'RENDERER_',
  plugins: [react(), tailwindcss()],
  resolve: {
    alias: [
      { find: /^@\//, replacement: `${root}/` },
      { find: /^@config\//, replacement: `${sharedConfig}/` },
    ],
    // A second copy of the framework breaks every hook of the components that use it.
    dedupe: ['react', 'react-dom', 'jotai'],
  },
  build: {
    outDir: resolve(import.meta.dirname, 'dist/renderer'),
    emptyOutDir: true,
    target: 'esnext',
    sourcemap: true,
    chunkSizeWarningLimit: 4000,
    rollupOptions: { input: pageEntries() },
  },
  server: { port: DEV_SERVER_PORT, strictPort: true, open: false },
});
