// Gives the shell page its `localStorage`, by a script that runs before the page's first module.
import {
  CHATS_STORAGE_KEY,
  createShellStorage,
  type StorageChange,
  type StoredEntry,
} from '../../contracts/shell-storage.ts';
import { isShellAddress } from '../core/shell-address.ts';
import { getShellStorage, readForPage } from '../core/shell-storage.ts';

const SCRIPT_PATH = '/storage.js';
/** Followed by a key. */
const ENTRY_PATH = '/storage/';

/** Undefined for any other path. */
export async function answerFromStorage(
  pathname: string,
  { headers }: Request,
): Promise<Response | undefined> {
  const isEntry = pathname.startsWith(ENTRY_PATH);
  if (!isEntry && pathname !== SCRIPT_PATH) return undefined;
  // Apps' pages can reach these addresses, but the browser names the page that asks.
  const isFromShell =
    headers.get('sec-fetch-site') === 'same-origin' && isShellAddress(headers.get('referer') ?? '');
  if (!isFromShell) return new Response('Forbidden', { status: 403 });
  // What the page sent before it was reloaded arrives on another connection.
  await new Promise(setImmediate);
  const answer = (type: string, body: string) =>
    new Response(body, { headers: { 'content-type': type, 'cache-control': 'no-store' } });
  if (isEntry) {
    const storage = getShellStorage();
    const key = decodeURIComponent(pathname.slice(ENTRY_PATH.length));
    const value = key === CHATS_STORAGE_KEY ? storage.listChats() : storage.read(key);
    return answer('application/json', JSON.stringify(value));
  }
  const data = {
    ...readForPage(),
    chatsKey: CHATS_STORAGE_KEY,
    entryPath: ENTRY_PATH,
  };
  const script = `(${installStorage})(${createShellStorage}, ${JSON.stringify(data)})`;
  return answer('text/javascript', script);
}

interface StorageData {
  stored: StoredEntry[];
  isComplete: boolean;
  chatsKey: string;
  entryPath: string;
}

/** Runs in the page. */
function installStorage(
  create: typeof createShellStorage,
  { stored, isComplete, chatsKey, entryPath }: StorageData,
): void {
  const page = window as unknown as {
    desktopAPI?: { saveStorage(changes: StorageChange[]): Promise<void> };
    localStorage: Storage;
  };
  const load = (key: string) => {
    const request = new XMLHttpRequest();
    request.open('GET', entryPath + encodeURIComponent(key), false);
    request.send();
    return JSON.parse(request.responseText);
  };
  // If the connection breaks, all that is under way fails in its order, and is sent again.
  const send = (changes: StorageChange[]): void =>
    void page.desktopAPI?.saveStorage(changes).catch((error: Error) => {
      if (error.message.startsWith('CONNECTION_LOST')) send(changes);
      else throw error;
    });
  let save = send;
  const storage = create(stored, chatsKey, {
    save: (changes) => save(changes),
    load,
    loadChats: () => load(chatsKey),
  });
  const former = isComplete ? undefined : page.localStorage;
  Object.defineProperty(page, 'localStorage', { value: storage, configurable: true });
  if (!former) return;

  // Takes over what earlier versions have left to the browser, and leaves it there. Before this event,
  // the page's first module brings the keys and app ids up to date.
  const all: StorageChange[] = [];
  save = (changes) => void all.push(...changes);
  addEventListener('DOMContentLoaded', () => {
    save = send;
    send(all);
  });
  for (const key of Object.keys(former)) storage.setItem(key, former.getItem(key) ?? '');
}
