// Builds the chat page, which the authoring server serves from the root of its origin.
import { fileURLToPath } from 'node:url';
import tailwind from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';

const path = (relative: string) => fileURLToPath(new URL(relative, import.meta.url));

export default defineConfig({
  root: path('page'),
  plugins: [react(), tailwind()],
  build: {
    outDir: path('../build/chat-page'),
    // An open page may still load earlier chunks; `npm run build` prunes them later.
    emptyOutDir: false,
    target: 'esnext',
    modulePreload: { polyfill: false },
    rolldownOptions: { checks: { bundlerTimings: false } },
  },
});
