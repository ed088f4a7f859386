import { domainOf } from '../addresses.ts';
import type { Scheme } from '../interface.ts';

export const COMPOSITOR_HOST = 'compositor.localhost';

interface FlagOptions {
  profileFolder: string;
  isHeadless: boolean;
  mustInstall: boolean;
  schemes: readonly Scheme[];
  sitePort: number;
  pagePort: number;
  certificateHash: string;
}

export function browserFlags(options: FlagOptions): string[] {
  const rules = [
    `MAP ${COMPOSITOR_HOST} 127.0.0.1:${options.sitePort}`,
    ...options.schemes.map(({ name }) => `MAP *.${domainOf(name)} 127.0.0.1:${options.pagePort}`),
  ];
  return [
    `--user-data-dir=${options.profileFolder}`,
    // A pipe is private to this process; a debugging port would be open to every local program.
    '--remote-debugging-pipe',
    '--no-startup-window',
    '--no-first-run',
    '--no-default-browser-check',
    // Writes local storage within a second. The browser otherwise waits up to a minute, and a crash
    // or power cut loses what was saved meanwhile.
    '--enable-aggressive-domstorage-flushing',
    '--enable-features=IsolatedWebApps,IsolatedWebAppDevMode,ControlledFrame,UnframedIwa,WebBluetooth',
    '--enable-blink-features=ControlledFrame',
    // A page restored from BackForwardCache would have lost its bridge. BackgroundResourceFetch
    // makes the browser ignore its code cache and recompile scripts at every start. A spare
    // renderer belongs to the default partition, so no view could use it.
    '--disable-features=BackForwardCache,BackgroundResourceFetch,SpareRendererForSitePerProcess',
    // What the user has running goes on out of sight. The browser otherwise runs a hidden page's timers
    // once a second, which costs some of them every other tick, and after a minute once a minute.
    '--disable-background-timer-throttling',
    // On Linux, pages have no voices without it. The service starts with a page's first use of speech.
    '--enable-speech-dispatcher',
    `--host-resolver-rules=${rules.join(',')}`,
    `--ignore-certificate-errors-spki-list=${options.certificateHash}`,
    ...(options.mustInstall
      ? [`--install-isolated-web-app-from-url=http://${COMPOSITOR_HOST}`]
      : []),
    ...(options.isHeadless ? ['--headless=new'] : []),
    // The browser's own sandbox refuses to run for root.
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
  ];
}
