import { existsSync } from 'node:fs';
import { findBrowser } from '@kivostrell/desktop-runtime/browser/find-browser';
import { run } from './run-program.ts';

/** An installed browser renders the windows. As root on Debian, a missing one is installed. */
export function ensureBrowser(): void {
  try {
    findBrowser(process.env.KIVOSTRELL_BROWSER);
  } catch (error) {
    const mayInstall = existsSync('/usr/bin/apt-get') && process.getuid?.() === 0;
    if (process.env.KIVOSTRELL_BROWSER || !mayInstall) {
      console.error(`${(error as Error).message} KIVOSTRELL_BROWSER can name another browser.`);
      process.exit(1);
    }
    console.log('Installing a browser to render the windows …');
    process.env.DEBIAN_FRONTEND = 'noninteractive';
    run('apt-get', ['update', '--quiet=2']);
    run('apt-get', ['install', '--yes', '--quiet=2', 'chromium']);
  }
}
