import tailwind from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';

// For an older target, `light-dark()` colours are rewritten and no longer follow the theme.
export default defineConfig({ plugins: [react(), tailwind()], build: { target: 'esnext' } });
