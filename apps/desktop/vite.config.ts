import { resolve } from 'node:path';
import tailwind from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';
import { atoms } from './page-build/atoms.ts';
import { documentPolicy, inspector } from './page-build/documents.ts';
import { loadableImports } from './page-build/imports.ts';
import { scrollBarRepair } from './page-build/repairs.ts';

const folder = (path: string) => resolve(import.meta.dirname, path);

export default defineConfig({
  root: folder('src/renderer'),
  // References relative to the page: it works wherever its folder is served from.
  base: './',
  plugins: [react(), tailwind(), atoms(), documentPolicy(), inspector(), loadableImports(), scrollBarRepair()],
  resolve: {
    alias: { '@': folder('src/renderer'), '@config': folder('../../packages/shared/src/config') },
    dedupe: ['react', 'react-dom'],
  },
  // Only installed packages are prepared ahead. Our own are linked, so a change in them reaches the page at once.
  optimizeDeps: {
    // What only a worker imports would be found at its first use, and the page loaded anew.
    entries: ['*.html', '../../../../packages/ui/src/**/*-worker.ts'],
    rolldownOptions: { transform: { target: 'esnext' }, plugins: [scrollBarRepair()] },
  },
  server: { port: 5173, strictPort: true },
  build: {
    outDir: folder('dist/renderer'),
    emptyOutDir: true,
    sourcemap: true,
    // Hides advice on download sizes and slow plugins, which would confuse people at the first start.
    chunkSizeWarningLimit: Infinity,
    // A small font written into the stylesheet as a data URL would be refused by the policy.
    assetsInlineLimit: 0,
    rolldownOptions: {
      checks: { pluginTimings: false },
      input: { main: folder('src/renderer/index.html'), playground: folder('src/renderer/playground.html') },
      // What a window needs at its start is one chunk, however many later parts share pieces of it.
      output: { codeSplitting: { groups: [{ name: 'index', tags: ['$initial'], minShareCount: 2 }] } },
    },
  },
});
