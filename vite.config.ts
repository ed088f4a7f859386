import { readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import tailwind from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';

const path = (relative: string) => fileURLToPath(new URL(relative, import.meta.url));
const { version } = JSON.parse(readFileSync(path('package.json'), 'utf8'));

export default defineConfig({
  root: path('src'),
  // Pages are served from an address of the desktop's own, never from a folder below it.
  base: '/',
  plugins: [react(), tailwind()],
  resolve: { alias: { '@': path('src') } },
  define: { __APP_VERSION__: JSON.stringify(version) },
  // Workers load their languages and diagrams one by one, as the page does.
  worker: { format: 'es' },
  build: {
    outDir: path('build/pages'),
    emptyOutDir: true,
    // The browser is the installed one, and a recent one.
    target: 'esnext',
    modulePreload: { polyfill: false },
    chunkSizeWarningLimit: 800,
    rolldownOptions: {
      input: { index: path('src/index.html') },
      output: {
        codeSplitting: {
          groups: [
            { name: 'react', test: /node_modules\/(react|react-dom|scheduler)\// },
            { name: 'state', test: /node_modules\/zustand\// },
          ],
        },
      },
      onLog(level, log, report) {
        const isKnownMix =
          /is dynamically imported by/.test(log.message) &&
          /but also statically imported by/.test(log.message);
        if (!isKnownMix) report(level, log);
      },
    },
  },
});
