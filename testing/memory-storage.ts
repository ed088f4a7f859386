import {
  CHATS_STORAGE_KEY,
  createShellStorage,
  type StorageChange,
} from '../contracts/shell-storage.ts';

/** Stands in for `localStorage` or `sessionStorage`. */
export class MemoryStorage extends Map<string, string> {
  get length() {
    return this.size;
  }
  key = (index: number) => [...this.keys()][index] ?? null;
  getItem = (key: string) => this.get(key) ?? null;
  setItem = (key: string, value: string) => void this.set(key, value);
  removeItem = (key: string) => void this.delete(key);
}

/** The shell page's own storage, without a main process. `sent` gets the changes of each task. */
export const openShellStorage = (sent: StorageChange[][] = []) =>
  createShellStorage([], CHATS_STORAGE_KEY, {
    save: (changes) => void sent.push(changes),
    load: () => null,
    loadChats: () => [],
  });
