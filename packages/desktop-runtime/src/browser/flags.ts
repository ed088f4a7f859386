import { COMPOSITOR_HOST } from '../compositor/site.ts';

export interface FlagOptions {
  profileFolder: string;
  isUnseen: boolean;
  mustInstall: boolean;
  sitePort: number;
  /** Where the names of our own schemes lead. */
  rules: string[];
  /** Of the local server's certificate. */
  hash: string;
}

export function browserFlags(options: FlagOptions): string[] {
  const rules = [`MAP ${COMPOSITOR_HOST} 127.0.0.1:${options.sitePort}`, ...options.rules];
  return [
    `--user-data-dir=${options.profileFolder}`,
    '--remote-debugging-pipe',
    '--no-startup-window',
    '--no-first-run',
    '--no-default-browser-check',
    '--enable-features=IsolatedWebApps,IsolatedWebAppDevMode,ControlledFrame,UnframedIwa',
    '--enable-blink-features=ControlledFrame',
    // A page that comes back from there would have lost its bridge.
    '--disable-features=BackForwardCache',
    `--host-resolver-rules=${rules.join(',')}`,
    `--ignore-certificate-errors-spki-list=${options.hash}`,
    ...(options.mustInstall
      ? [`--install-isolated-web-app-from-url=http://${COMPOSITOR_HOST}`]
      : []),
    ...(options.isUnseen ? ['--headless=new'] : []),
    // The browser's own sandbox refuses to run for root.
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
  ];
}
