// Storage backend of an app's identity database. The host installs one adapter at start-up: SQLite
// in the main process, in-memory where no file is wanted.

export interface DnaAdapter {
  exists(path: string): boolean;
  /** Creates the database when there is none. */
  open(path: string): DnaHandle;
  remove(path: string): void;
  /** Rolls back and rethrows if the work fails. */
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
