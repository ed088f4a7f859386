// Operating system services for the shell page: files, links, databases, clipboard.
import type { ClipboardWriteInput } from '../requests/clipboard.ts';
import type { Failure } from './index.ts';
import { call } from './rows.ts';

type OrFailure<T> = ({ ok: true } & T) | Failure;

export type PickedPath =
  | { ok: true; cancelled: true }
  | {
      ok: true;
      cancelled: false;
      directory?: undefined;
      name: string;
      size: number;
      /** With its dot, in lower case; empty when there is none. */
      ext: string;
      filePath: string;
    }
  | {
      ok: true;
      cancelled: false;
      directory: true;
      name: string;
      dirPath: string;
      files: PickedFile[];
      totalSize: number;
      /** The folder holds more files than are listed. */
      truncated?: true;
    };

export interface PickedFile {
  name: string;
  /** Below the chosen folder, with "/" between its parts. */
  relativePath: string;
  size: number;
  filePath: string;
}

export type SavePlace =
  { ok: true; cancelled: true } | { ok: true; cancelled: false; filePath: string; name: string };

export interface PrivacyConsent {
  accepted: boolean;
  /** ISO time. */
  acceptedAt?: string;
  version?: number;
}

/** `truncated` when there were more rows than are handed over; `total` counts them all. */
export type QueriedRows = { rows: Record<string, unknown>[]; truncated?: true; total?: number };

export interface HostServiceCalls {
  'show-item-in-folder': (path: string) => void;
  /** An empty string on success, else the error message; undefined for a path that is not allowed. */
  'open-path': (path: string) => string | undefined;
  'open-external': (url: string) => void;
  /** A small JPEG of that part of the shell page, as base64. */
  'capture-region': (area: {
    x: number;
    y: number;
    width: number;
    height: number;
  }) => string | null;
  'save-temp-and-open': (fileName: string, base64: string) => string;

  'dialog:pick': (extensions?: string[], folder?: boolean) => PickedPath;
  'dialog:read-file': (path: string, asBase64?: boolean) => OrFailure<{ content: string }>;
  'dialog:save': (defaultName?: string, extensions?: string[]) => SavePlace;
  'dialog:write-file': (
    path: string,
    content: string,
    encoding: 'utf-8' | 'base64',
  ) => OrFailure<object>;

  'sqlite:query': (appId: string, sql: string, parameters?: unknown[]) => OrFailure<QueriedRows>;
  'sqlite:exec': (
    appId: string,
    sql: string,
    parameters?: unknown[],
  ) => OrFailure<{ changes: number; lastInsertRowid: number }>;

  'dep-cache:read': (key: string) => { ok: true; content: string; hash: string } | { ok: false };
  'dep-cache:write': (key: string, content: string, hash: string) => OrFailure<object>;

  'clipboard:read': () => string;
  /** `html` is the same text with its formatting. */
  'clipboard:write': (
    payload: ClipboardWriteInput,
    html?: string,
  ) => OrFailure<{ type: 'text/plain' | 'image/png' }>;

  'privacy:get-consent': () => PrivacyConsent;
  'privacy:accept': (acceptedAt?: string) => Required<PrivacyConsent>;

  'shared-lib:read': (fileName: string) => string | null;
  'custom-lib:exists': (fileName: string, integrity?: string) => boolean;
  'custom-lib:download': (
    cdnUrl: string,
    fileName: string,
    fallbackUrl?: string,
    /** A download with another digest is refused. */
    integrity?: string,
  ) => OrFailure<{ size: number }>;
}

declare module './index.ts' {
  interface Calls extends HostServiceCalls {}
}

export const hostServicesApi = {
  openExternal: call('open-external'),
  openPath: call('open-path'),
  showItemInFolder: call('show-item-in-folder'),
  saveTempAndOpen: call('save-temp-and-open'),
  captureRegion: call('capture-region'),
  dialogPick: call('dialog:pick'),
  dialogReadFile: call('dialog:read-file'),
  dialogSave: call('dialog:save'),
  dialogWriteFile: call('dialog:write-file'),
  sqliteQuery: call('sqlite:query'),
  sqliteExec: call('sqlite:exec'),
  clipboardRead: call('clipboard:read'),
  clipboardWrite: call('clipboard:write'),
  depCacheRead: call('dep-cache:read'),
  depCacheWrite: call('dep-cache:write'),
  sharedLibRead: call('shared-lib:read'),
  customLibExists: call('custom-lib:exists'),
  customLibDownload: call('custom-lib:download'),
  privacyGetConsent: call('privacy:get-consent'),
  privacyAccept: call('privacy:accept'),
};
