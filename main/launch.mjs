// The entry point. Plain JavaScript, so that the compile cache is enabled before the first
// TypeScript file is read: with it the program loads in half the time.
import { enableCompileCache } from 'node:module';
import { fileURLToPath } from 'node:url';

enableCompileCache(fileURLToPath(new URL('../build/code-cache', import.meta.url)));
await import('./index.ts');
