// The small site that draws windows, as the browser installs and opens it.
import { readFileSync } from 'node:fs';
import type { StaticResponse } from '../server/compositor-server.ts';
import type { Command } from './commands.ts';
import { showFileDialog } from './file-dialog.ts';
import { createMenus } from './menus.ts';
import { showMessageBox } from './message-box.ts';
import { runCompositor } from './run-compositor.ts';
import { watchKeys } from './watch-keys.ts';

/** The function through which the page speaks to the main process. */
export const BINDING = 'tellMain';

export interface Site {
  name: string;
  icon: Uint8Array;
  color: string;
  /** What the page of a new window does first. */
  firstCommands(windowId: number): Command[];
}

export function respondForSite(site: Site, path: string): StaticResponse | undefined {
  const url = new URL(path, 'http://site');
  const windowId = Number(url.searchParams.get('window'));
  switch (url.pathname) {
    case '/':
      return { type: 'text/html; charset=utf-8', body: html(site, site.firstCommands(windowId)) };
    case '/icon.png':
      return { type: 'image/png', body: site.icon };
    case '/.well-known/manifest.webmanifest':
      return { type: 'application/manifest+json', body: JSON.stringify(manifest(site)) };
  }
  return undefined;
}

const parts = `{ createMenus: ${createMenus}, showMessageBox: ${showMessageBox}, showFileDialog: ${showFileDialog}, watchKeys: ${watchKeys} }`;

/**
 * Runs the page. It comes over the pipe before the page does: a script that the page had to ask for
 * would hold up the first view.
 */
export const SITE_SCRIPT = `if (window === top) document.addEventListener('readystatechange', () => {
  if (document.querySelector('#stage')) (${runCompositor})(${JSON.stringify(BINDING)}, ${parts});
}, { once: true });`;

let style: string | undefined;
function html({ name, color }: Site, first: Command[]): string {
  style ??= ['compositor', 'menus', 'dialogs']
    .map((file) => readFileSync(new URL(`./${file}.css`, import.meta.url), 'utf8'))
    .join('');
  return `<!doctype html><meta charset="utf-8"><title>${escapeText(name)}</title><style>${style}</style>
<meta name="theme-color" content="${color}">
<meta name="first-commands" content="${escapeText(JSON.stringify(first))}">
<div id="stage"></div>
<div id="strip"><img src="/icon.png" alt=""><div id="menu-bar" role="menubar"></div><div id="title"></div></div>`;
}

const escapeText = (text: string) => text.replace(/[&<"]/g, (sign) => `&#${sign.charCodeAt(0)};`);

function manifest({ name, color }: Site) {
  return {
    id: '/',
    name,
    short_name: name,
    version: '1.0.0',
    start_url: '/',
    scope: '/',
    display: 'standalone',
    display_override: ['unframed'],
    isolated_storage: true,
    theme_color: color,
    background_color: color,
    icons: [{ src: '/icon.png', sizes: '256x256', type: 'image/png' }],
    permissions_policy: {
      'controlled-frame': ['self'],
      'cross-origin-isolated': ['self'],
      'window-management': ['self'],
      'clipboard-read': ['self'],
      'clipboard-write': ['self'],
    },
  };
}
