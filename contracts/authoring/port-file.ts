// Node only. How the launcher finds an authoring server, including one that outlived an earlier desktop.
import { rmSync } from 'node:fs';
import { readJsonObject } from '@kivostrell/node-kit/json-file';
import { isText } from '../records.ts';

/** In the user-data folder. Only its owner can read it. */
export const PORT_FILENAME = 'sdk-iframe-port.json';

export interface SdkIframePortFile {
  port: number;
  pid: number;
  token: string;
}

/** Undefined for a missing or malformed file. */
export function readPortFile(path: string): SdkIframePortFile | undefined {
  const { port = 0, pid = 0, token } = readJsonObject<Partial<SdkIframePortFile>>(path) ?? {};
  const isValid = [port, pid].every((value) => Number.isInteger(value) && value > 0);
  return isValid && isText(token) ? { port, pid, token } : undefined;
}

/** Leaves the file alone if another server has published its own record there. */
export function removePortFileOf(path: string, pid: number): void {
  try {
    if ((readPortFile(path)?.pid ?? pid) === pid) rmSync(path, { force: true });
  } catch {
    // A leftover file is harmless: the launcher checks it before it trusts it.
  }
}
