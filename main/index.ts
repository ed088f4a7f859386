// The main process. Its log opens before anything else is loaded.
import { bootLog, describeError } from './core/boot-diagnostics.ts';

try {
  const { browserLaunch } = await import('./browser.ts');
  // Loading the rest leaves no room for anything else, and takes as long as the browser needs to
  // come up: so the browser must run before. When it cannot, the rest tells the person.
  await browserLaunch.browser.catch(() => {});
  await import('./start.ts');
} catch (error) {
  bootLog(`the program could not be loaded — ${describeError(error)}`, 'ERROR');
  console.error('KivoStrell could not be loaded.', error);
  process.exit(1);
}
