// The main process. Its log opens before anything else is loaded.
import { bootLog, describeError } from './core/boot-diagnostics.ts';

try {
  await import('./start.ts');
} catch (error) {
  bootLog(`the program could not be loaded — ${describeError(error)}`, 'ERROR');
  process.exit(1);
}
