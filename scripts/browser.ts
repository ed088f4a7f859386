import { existsSync } from 'node:fs';
import { findBrowser } from '@kivostrell/desktop-runtime/browser/find-browser';
import { run } from './run-program.ts';

/** An installed browser renders the windows. A missing one is installed if possible. */
export function ensureBrowser(): void {
  try {
    findBrowser(process.env.KIVOSTRELL_BROWSER);
  } catch (error) {
    if (!process.env.KIVOSTRELL_BROWSER && installPackages(['chromium'])) return;
    console.error(`${(error as Error).message} KIVOSTRELL_BROWSER can name another browser.`);
    process.exit(1);
  }
}

/** Only as root on Debian; otherwise returns false. */
export function installPackages(names: string[]): boolean {
  if (!existsSync('/usr/bin/apt-get') || process.getuid?.() !== 0) return false;
  console.log(`Installing ${names.join(', ')} …`);
  process.env.DEBIAN_FRONTEND = 'noninteractive';
  run('apt-get', ['update', '--quiet=2']);
  run('apt-get', ['install', '--yes', '--quiet=2', ...names]);
  return true;
}
