// Reads and fills a page's web storage. These functions run in the page, so each can use nothing from
// outside its body but its parameters.

/** What an origin has stored. Values that JSON can't hold are encoded by `encodeValue`. */
export interface WebStorage {
  local: [key: string, value: string][];
  cookies: string[];
  databases: StoredDatabase[];
  /** The private file system of the origin. A folder has no content. */
  files: [path: string[], content?: string][];
  /** Of the Cache API. */
  caches: { name: string; entries: [request: string, response: string][] }[];
  /** Whether something was too large to be copied, or of a kind that can't be. */
  isPartial: boolean;
}

/** Of what the page has stored, the values in the databases, files and caches count. */
interface Room {
  chars: number;
  isPartial: boolean;
}

interface StoredDatabase {
  name: string;
  version: number;
  stores: StoredObjects[];
}

interface StoredObjects {
  name: string;
  keyPath: string | string[] | null;
  autoIncrement: boolean;
  indexes: { name: string; keyPath: string | string[]; unique: boolean; multiEntry: boolean }[];
  /** Each key and value as JSON text. */
  records: [key: string, value: string][];
}

interface Encoded {
  $: string;
  v?: unknown;
  [detail: string]: unknown;
}

/**
 * Everything that IndexedDB stores and JSON does not becomes `{ $: kind, … }`. Throws for the rest.
 * Binary data for which there is no room becomes empty, so that the app still finds what it expects.
 */
export async function encodeValue(
  value: unknown,
  room: Room,
  ancestors: object[] = [],
): Promise<unknown> {
  if (value === undefined) return { $: 'undefined' };
  if (typeof value === 'bigint') return { $: 'bigint', v: String(value) };
  if (typeof value === 'number' && (!Number.isFinite(value) || Object.is(value, -0)))
    return { $: 'number', v: Object.is(value, -0) ? '-0' : String(value) };
  if (typeof value !== 'object' || value === null) return value;
  if (ancestors.includes(value)) throw new TypeError('a value that contains itself');
  const above = [...ancestors, value];
  const encodeAll = async (items: Iterable<unknown>) => {
    const encoded: unknown[] = [];
    for (const item of items) encoded.push(await encodeValue(item, room, above));
    return encoded;
  };
  const toBase64 = async (source: Blob | Uint8Array) => {
    const chars = Math.ceil((source instanceof Blob ? source.size : source.length) / 3) * 4;
    if (chars > room.chars) {
      room.isPartial = true;
      return '';
    }
    room.chars -= chars;
    const bytes = source instanceof Blob ? new Uint8Array(await source.arrayBuffer()) : source;
    let text = '';
    for (let at = 0; at < bytes.length; at += 0x8000)
      text += String.fromCharCode(...bytes.subarray(at, at + 0x8000));
    return btoa(text);
  };
  if (Array.isArray(value)) return encodeAll(value);
  if (value instanceof Date) return { $: 'Date', v: value.getTime() };
  if (value instanceof RegExp) return { $: 'RegExp', v: value.source, flags: value.flags };
  if (value instanceof Map) return { $: 'Map', v: await encodeAll([...value].flat()) };
  if (value instanceof Set) return { $: 'Set', v: await encodeAll(value) };
  if (value instanceof Blob) {
    const { type, name, lastModified } = value as File;
    const kind = value instanceof File ? 'File' : 'Blob';
    return { $: kind, v: await toBase64(value), type, name, lastModified };
  }
  if (value instanceof ArrayBuffer)
    return { $: 'ArrayBuffer', v: await toBase64(new Uint8Array(value)) };
  if (ArrayBuffer.isView(value)) {
    const bytes = new Uint8Array(value.buffer, value.byteOffset, value.byteLength);
    return { $: value.constructor.name, v: await toBase64(bytes) };
  }
  if (value instanceof Error) return { $: 'Error', v: value.message, name: value.name };
  if (Object.getPrototypeOf(value) !== Object.prototype)
    throw new TypeError(`a ${value.constructor?.name} can't be copied`);
  const entries = Object.entries(value);
  const members = await encodeAll(entries.map(([, member]) => member));
  const plain = Object.fromEntries(entries.map(([key], index) => [key, members[index]]));
  return '$' in plain ? { $: 'Object', v: Object.entries(plain) } : plain;
}

export function decodeValue(encoded: unknown): unknown {
  if (typeof encoded !== 'object' || encoded === null) return encoded;
  if (Array.isArray(encoded)) return encoded.map(decodeValue);
  if (!('$' in encoded)) {
    const entries = Object.entries(encoded);
    return Object.fromEntries(entries.map(([key, member]) => [key, decodeValue(member)]));
  }
  const { $: kind, v, ...details } = encoded as Encoded;
  const bytes = () => Uint8Array.from(atob(v as string), (char) => char.charCodeAt(0));
  const list = () => (v as unknown[]).map(decodeValue);
  const { type, name, lastModified, flags } = details as Record<string, string>;
  switch (kind) {
    case 'undefined':
      return undefined;
    case 'bigint':
      return BigInt(v as string);
    case 'number':
      return Number(v);
    case 'Date':
      return new Date(v as number);
    case 'RegExp':
      return new RegExp(v as string, flags);
    case 'Map': {
      const items = list();
      const isKey = (_: unknown, index: number) => index % 2 === 0;
      return new Map(items.filter(isKey).map((key, index) => [key, items[index * 2 + 1]]));
    }
    case 'Set':
      return new Set(list());
    case 'Blob':
      return new Blob([bytes()], { type });
    case 'File':
      return new File([bytes()], name ?? '', { type, lastModified: Number(lastModified) });
    case 'ArrayBuffer':
      return bytes().buffer;
    case 'Error':
      return Object.assign(new Error(v as string), { name });
    case 'Object':
      return Object.fromEntries(
        (v as [string, unknown][]).map(([key, member]) => [key, decodeValue(member)]),
      );
    default: {
      const View = Reflect.get(globalThis, kind) as new (buffer: ArrayBuffer) => ArrayBufferView;
      return new View(bytes().buffer);
    }
  }
}

/** Without databases, files and caches; it is partial if there are any. */
export async function readSmallStorage(): Promise<WebStorage> {
  const folder = await navigator.storage.getDirectory();
  const { done: hasNoFiles } = await folder.keys().next();
  const others = [...(await indexedDB.databases()), ...(await caches.keys())];
  return {
    local: Object.keys(localStorage).map((key) => [key, localStorage.getItem(key) ?? '']),
    cookies: document.cookie.split('; ').filter(Boolean),
    databases: [],
    files: [],
    caches: [],
    isPartial: !hasNoFiles || others.length > 0,
  };
}

/** Never changes anything: an app may be using its databases at the same time. */
export async function readWebStorage(
  readSmall: typeof readSmallStorage,
  encode: typeof encodeValue,
  maxChars: number,
): Promise<WebStorage> {
  const settle = <T>(request: IDBRequest<T>) =>
    new Promise<T>((resolve, reject) => {
      request.onsuccess = () => resolve(request.result);
      request.onerror = () => reject(request.error);
    });
  const storage = await readSmall();
  const room = { chars: maxChars, isPartial: false };
  /** As JSON text; undefined if it can't be copied. */
  const save = async (value: unknown): Promise<string | undefined> => {
    const { chars } = room;
    const text = await encode(value, room).then(JSON.stringify, () => undefined);
    const isKept = text !== undefined && text.length <= chars;
    room.chars = isKept ? chars - text.length : chars;
    room.isPartial ||= !isKept;
    return isKept ? text : undefined;
  };
  for (const { name = '' } of await indexedDB.databases()) {
    const opening = indexedDB.open(name);
    // The database was deleted meanwhile: don't create it again.
    opening.onupgradeneeded = () => opening.transaction?.abort();
    const database = await settle(opening).catch(() => undefined);
    if (!database) continue;
    // An upgrade or deletion by the app must not wait for us.
    database.onversionchange = () => database.close();
    try {
      const stored: StoredDatabase = { name, version: database.version, stores: [] };
      const names = [...database.objectStoreNames];
      const transaction = names.length > 0 ? database.transaction(names) : undefined;
      const reads = names.map(async (storeName) => {
        const store = transaction?.objectStore(storeName) as IDBObjectStore;
        const { keyPath, autoIncrement } = store;
        const indexes = [...store.indexNames].map((indexName) => {
          const { keyPath: indexPath, unique, multiEntry } = store.index(indexName);
          return { name: indexName, keyPath: indexPath, unique, multiEntry };
        });
        const [keys, values] = await Promise.all([
          settle(store.getAllKeys()),
          settle(store.getAll()),
        ]);
        return { name: storeName, keyPath, autoIncrement, indexes, keys, values };
      });
      for (const { keys, values, ...store } of await Promise.all(reads)) {
        const records: [string, string][] = [];
        for (const [index, value] of values.entries()) {
          const [key, text] = [await save(keys[index]), await save(value)];
          if (key !== undefined && text !== undefined) records.push([key, text]);
        }
        stored.stores.push({ ...store, records });
      }
      storage.databases.push(stored);
    } catch {
      room.isPartial = true;
    } finally {
      database.close();
    }
  }

  const readFolder = async (folder: FileSystemDirectoryHandle, above: string[]) => {
    for await (const [name, item] of folder.entries()) {
      const path = [...above, name];
      if (item.kind === 'directory') {
        storage.files.push([path]);
        await readFolder(item, path);
        continue;
      }
      const content = await item.getFile().then(save, () => undefined);
      if (content === undefined) room.isPartial = true;
      else storage.files.push([path, content]);
    }
  };
  await readFolder(await navigator.storage.getDirectory(), []);

  for (const name of await caches.keys()) {
    const cache = await caches.open(name);
    const entries: [string, string][] = [];
    for (const request of await cache.keys()) {
      const response = await cache.match(request);
      if (!response) continue;
      const { status, statusText, headers } = response;
      const { url, method, headers: sent } = request;
      const [key, text] = [
        await save({ url, method, headers: [...sent] }),
        await save({ status, statusText, headers: [...headers], body: await response.blob() }),
      ];
      if (key !== undefined && text !== undefined) entries.push([key, text]);
    }
    storage.caches.push({ name, entries });
  }
  return { ...storage, isPartial: room.isPartial };
}

export function fillStorage(local: WebStorage['local'], cookies: WebStorage['cookies']): void {
  for (const [key, value] of local) localStorage.setItem(key, value);
  // biome-ignore lint/suspicious/noDocumentCookie: the cookies of an app's page have only names and values
  for (const cookie of cookies) document.cookie = `${cookie}; path=/`;
}

export async function fillDatabases(
  decode: typeof decodeValue,
  databases: StoredDatabase[],
): Promise<void> {
  for (const { name, version, stores } of databases) {
    await new Promise<void>((resolve, reject) => {
      const opening = indexedDB.open(name, version);
      opening.onerror = () => reject(opening.error);
      opening.onsuccess = () => {
        opening.result.close();
        resolve();
      };
      opening.onupgradeneeded = () => {
        for (const { name: storeName, keyPath, autoIncrement, indexes, records } of stores) {
          const store = opening.result.createObjectStore(storeName, { keyPath, autoIncrement });
          for (const { name: indexName, keyPath: indexPath, ...options } of indexes)
            store.createIndex(indexName, indexPath, options);
          for (const [key, value] of records) {
            const own = keyPath === null ? [decode(JSON.parse(key)) as IDBValidKey] : [];
            store.put(decode(JSON.parse(value)), ...own);
          }
        }
      };
    });
  }
}

export async function fillFiles(
  decode: typeof decodeValue,
  files: WebStorage['files'],
): Promise<void> {
  const root = await navigator.storage.getDirectory();
  for (const [path, content] of files) {
    const name = path.at(-1) ?? '';
    let folder = root;
    for (const one of path.slice(0, -1)) folder = await folder.getDirectoryHandle(one);
    if (content === undefined) {
      await folder.getDirectoryHandle(name, { create: true });
      continue;
    }
    const file = await folder.getFileHandle(name, { create: true });
    const stream = await file.createWritable();
    await stream.write(decode(JSON.parse(content)) as File);
    await stream.close();
  }
}

export async function fillCaches(
  decode: typeof decodeValue,
  stored: WebStorage['caches'],
): Promise<void> {
  for (const { name, entries } of stored) {
    const cache = await caches.open(name);
    for (const [request, response] of entries) {
      const { url, ...sent } = decode(JSON.parse(request)) as RequestInit & { url: string };
      const {
        body,
        status = 0,
        ...received
      } = decode(JSON.parse(response)) as ResponseInit & {
        body: Blob;
      };
      // One from another server that the page may show but not read has the status 0.
      const hasBody = status !== 0 && ![204, 205, 304].includes(status);
      const init = { ...received, status: status || 200 };
      await cache.put(new Request(url, sent), new Response(hasBody ? body : null, init));
    }
  }
}
