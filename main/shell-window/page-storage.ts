// Gives the shell page its `localStorage`, by a script that runs before the page's first module.
import {
  CHATS_STORAGE_KEY,
  createShellStorage,
  type StorageChange,
  type StoredEntry,
} from '../../contracts/shell-storage.ts';
import { isShellAddress } from '../core/shell-address.ts';
import { getShellStorage } from '../core/shell-storage.ts';

const SCRIPT_PATH = '/storage.js';
const CHATS_PATH = '/storage/chats';
const ENTRY_PATH = '/storage/entry/';

/** Undefined for any other path. */
export async function answerFromStorage(
  pathname: string,
  { headers }: Request,
): Promise<Response | undefined> {
  if (!pathname.startsWith('/storage')) return undefined;
  // Apps' pages can reach these addresses, but the browser names the page that asks.
  const isFromShell =
    headers.get('sec-fetch-site') === 'same-origin' && isShellAddress(headers.get('referer') ?? '');
  if (!isFromShell) return new Response('Forbidden', { status: 403 });
  // What the page sent before it was reloaded arrives on another connection.
  await new Promise(setImmediate);
  const storage = getShellStorage();
  const answer = (type: string, body: string) =>
    new Response(body, { headers: { 'content-type': type, 'cache-control': 'no-store' } });
  if (pathname === CHATS_PATH)
    return answer('application/json', JSON.stringify(storage.listChats()));
  if (pathname.startsWith(ENTRY_PATH)) {
    const key = decodeURIComponent(pathname.slice(ENTRY_PATH.length));
    return answer('application/json', JSON.stringify(storage.read(key)));
  }
  const script = `(${installStorage})(${createShellStorage}, ${JSON.stringify({
    stored: storage.listPageEntries(),
    chatsKey: CHATS_STORAGE_KEY,
    paths: { chats: CHATS_PATH, entry: ENTRY_PATH },
    isComplete: storage.isComplete,
  })})`;
  return pathname === SCRIPT_PATH ? answer('text/javascript', script) : undefined;
}

/** Runs in the page. */
function installStorage(
  create: typeof createShellStorage,
  {
    stored,
    chatsKey,
    paths,
    isComplete,
  }: {
    stored: StoredEntry[];
    chatsKey: string;
    paths: { chats: string; entry: string };
    isComplete: boolean;
  },
): void {
  const { desktopAPI, localStorage: former } = window as unknown as {
    desktopAPI?: { saveStorage(changes: StorageChange[]): void };
    localStorage: Storage;
  };
  const load = (path: string) => {
    const request = new XMLHttpRequest();
    request.open('GET', path, false);
    request.send();
    return JSON.parse(request.responseText);
  };
  let withheld: StorageChange[] | undefined;
  const storage = create(stored, chatsKey, {
    save: (changes) => (withheld ? withheld.push(...changes) : desktopAPI?.saveStorage(changes)),
    load: (key) => load(paths.entry + encodeURIComponent(key)),
    loadChats: () => load(paths.chats),
  });
  Object.defineProperty(window, 'localStorage', { value: storage, configurable: true });
  if (isComplete) return;
  // Takes over what earlier versions have left to the browser, and leaves it there. By this event
  // the page's first module has brought the keys and app ids up to date.
  withheld = [];
  for (const key of Object.keys(former)) storage.setItem(key, former.getItem(key) ?? '');
  addEventListener('DOMContentLoaded', () => {
    const all = withheld ?? [];
    withheld = undefined;
    desktopAPI?.saveStorage(all);
  });
}
