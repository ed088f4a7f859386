// Reads and fills a page's web storage. These functions run in the page, so each can use nothing from
// outside its body but its parameters.

/** What an origin has stored. Values that JSON can't hold are encoded by `encodeValue`. */
export interface WebStorage {
  local: [key: string, value: string][];
  cookies: string[];
  databases: StoredDatabase[];
  /** Whether something was too large to be copied, or of a kind that can't be. */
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

/** Everything that IndexedDB stores and JSON does not becomes `{ $: kind, … }`. Throws for the rest. */
export async function encodeValue(value: unknown, ancestors: object[] = []): Promise<unknown> {
  if (value === undefined) return { $: 'undefined' };
  if (typeof value === 'bigint') return { $: 'bigint', v: String(value) };
  if (typeof value === 'number' && (!Number.isFinite(value) || Object.is(value, -0)))
    return { $: 'number', v: Object.is(value, -0) ? '-0' : String(value) };
  if (typeof value !== 'object' || value === null) return value;
  if (ancestors.includes(value)) throw new TypeError('a value that contains itself');
  const above = [...ancestors, value];
  const encodeAll = async (items: Iterable<unknown>) => {
    const encoded: unknown[] = [];
    for (const item of items) encoded.push(await encodeValue(item, above));
    return encoded;
  };
  const toBase64 = (bytes: Uint8Array) => {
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
    const bytes = toBase64(new Uint8Array(await value.arrayBuffer()));
    return { $: value instanceof File ? 'File' : 'Blob', v: bytes, type, name, lastModified };
  }
  if (value instanceof ArrayBuffer) return { $: 'ArrayBuffer', v: toBase64(new Uint8Array(value)) };
  if (ArrayBuffer.isView(value)) {
    const bytes = new Uint8Array(value.buffer, value.byteOffset, value.byteLength);
    return { $: value.constructor.name, v: toBase64(bytes) };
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

/** Without the databases; it is partial if there are any. */
export async function readSmallStorage(): Promise<WebStorage> {
  return {
    local: Object.keys(localStorage).map((key) => [key, localStorage.getItem(key) ?? '']),
    cookies: document.cookie.split('; ').filter(Boolean),
    databases: [],
    isPartial: (await indexedDB.databases()).length > 0,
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
  const storage: WebStorage = { ...(await readSmall()), isPartial: false };
  let chars = 0;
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
          try {
            const pair = [await encode(keys[index]), await encode(value)];
            const [key = '', text = ''] = pair.map((one) => JSON.stringify(one));
            chars += key.length + text.length;
            if (chars > maxChars) storage.isPartial = true;
            else records.push([key, text]);
          } catch {
            storage.isPartial = true;
          }
        }
        stored.stores.push({ ...store, records });
      }
      storage.databases.push(stored);
    } catch {
      storage.isPartial = true;
    } finally {
      database.close();
    }
  }
  return storage;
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
