// The authoring server's entry point. Plain JavaScript, so that the compile cache is enabled before
// the first TypeScript file is read.
import { enableCompileCache } from 'node:module';
import { fileURLToPath } from 'node:url';

enableCompileCache(fileURLToPath(new URL('../build/code-cache', import.meta.url)));
await import('./start.ts');
