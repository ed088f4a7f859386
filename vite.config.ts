import { readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import tailwind from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import { defineConfig, type Plugin } from 'vite';
import { startChunkOf } from './scripts/build/start-chunks.ts';

const path = (relative: string) => fileURLToPath(new URL(relative, import.meta.url));
const { version } = JSON.parse(readFileSync(path('package.json'), 'utf8'));

/** Without the preload, the first paint waits for an extra layout in the fallback font. */
const preloadFonts: Plugin = {
  name: 'preload-fonts',
  apply: 'build',
  transformIndexHtml: {
    order: 'post',
    handler: (_html, { bundle = {} }) =>
      Object.keys(bundle)
        .filter((file) => /inter-latin-.*\.woff2$/.test(file))
        .map((file) => ({
          tag: 'link',
          attrs: {
            rel: 'preload',
            as: 'font',
            type: 'font/woff2',
            crossorigin: true,
            href: `/${file}`,
          },
          injectTo: 'head-prepend',
        })),
  },
};

export default defineConfig({
  root: path('src'),
  // The desktop serves the pages from the root of its own origin.
  base: '/',
  plugins: [react(), tailwind(), preloadFonts],
  resolve: { alias: { '@': path('src') } },
  define: { __APP_VERSION__: JSON.stringify(version) },
  // Module workers can load languages and diagram types on demand.
  worker: { format: 'es' },
  build: {
    outDir: path('build/pages'),
    // An open desktop may still load earlier chunks; `npm run build` prunes them later.
    emptyOutDir: false,
    // The pages only run in a recent browser.
    target: 'esnext',
    modulePreload: { polyfill: false },
    chunkSizeWarningLimit: 800,
    rolldownOptions: {
      input: {
        index: path('src/index.html'),
        chat: path('src/chat.html'),
        'app-agent': path('src/app-agent.html'),
      },
      // On a busy machine this report appears with every build.
      checks: { bundlerTimings: false },
      output: {
        codeSplitting: {
          includeDependenciesRecursively: false,
          groups: [
            { name: 'react', test: /node_modules\/(react|react-dom|scheduler)\// },
            { name: 'state', test: /node_modules\/zustand\// },
            { name: startChunkOf, tags: ['$initial'] },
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
