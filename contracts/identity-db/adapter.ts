// The identity database of an app reaches its storage only through an adapter, which the host
// installs once: the SQLite one in the main process, the one in memory where no file is wanted.

export interface DnaAdapter {
  exists(path: string): boolean;
  /** Creates the database when there is none. */
  open(path: string): DnaHandle;
  remove(path: string): void;
  /** Undoes what the work did when it fails, and passes its error on. */
  withTxn<T>(handle: DnaHandle, mode: 'IMMEDIATE' | 'DEFERRED', work: () => T): T;
  isLockedError(error: unknown): boolean;
  isCorruptError(error: unknown): boolean;
}

export interface DnaHandle {
  exec(sql: string, parameters?: readonly unknown[]): void;
  all(sql: string, parameters?: readonly unknown[]): DnaRow[];
  get(sql: string, parameters?: readonly unknown[]): DnaRow | undefined;
  close(): void;
}

export type DnaRow = Record<string, unknown>;

let installed: DnaAdapter | undefined;

export function installDnaAdapter(adapter: DnaAdapter): void {
  installed = adapter;
}

export function getDnaAdapter(): DnaAdapter | undefined {
  return installed;
}
