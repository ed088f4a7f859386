// The main process. Its log opens before anything else is loaded.
import { bootLog, describeError } from './core/boot-diagnostics.ts';

try {
  // Before the rest is loaded, which takes as long as the browser does.
  await import('./browser.ts');
  await import('./start.ts');
} catch (error) {
  bootLog(`the program could not be loaded — ${describeError(error)}`, 'ERROR');
  process.exit(1);
}
