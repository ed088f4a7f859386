// The main process. Its log opens before anything else is loaded.
import { bootLog, describeError } from './core/boot-diagnostics.ts';
import { preparePaths } from './core/paths.ts';
import { completeSearchPath } from './core/search-path.ts';
import { trustSystemAuthorities } from './core/system-authorities.ts';

completeSearchPath();
trustSystemAuthorities().catch((error) =>
  bootLog(`the system's certificate authorities are not trusted — ${describeError(error)}`, 'WARN'),
);
try {
  preparePaths();
} catch (error) {
  // Whoever needs a folder that is missing reports it.
  bootLog(`a folder could not be prepared — ${describeError(error)}`, 'WARN');
}
try {
  const { browserLaunch } = await import('./browser.ts');
  // Loading the rest blocks the event loop for about as long as the browser needs to start, so
  // spawn the browser first. A failed launch is reported by start.ts.
  await browserLaunch.browser.catch(() => {});
  await import('./start.ts');
} catch (error) {
  bootLog(`the program could not be loaded — ${describeError(error)}`, 'ERROR');
  console.error('KivoStrell could not be loaded.', error);
  process.exit(1);
}
