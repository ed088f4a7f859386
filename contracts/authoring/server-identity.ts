// Node only. Proves that a server on a loopback port was started for our folders and programs.
// A false match would write another client's apps, so every doubt counts as a mismatch.
import { resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { isRecord, isText } from '../records.ts';
import type { SdkIframePortFile } from './port-file.ts';
import {
  API_HOSTNAME,
  bearerHeader,
  IDENTITY_FIELDS,
  type SdkIframeHealth,
  type SdkIframeServerIdentity,
  SERVER_NAME,
} from './server-routes.ts';

const healthTimeoutMs = 5000;

export const serverUrl = (port: number) => `http://${API_HOSTNAME}:${port}`;

/** Undefined unless an authoring server answers. Earlier versions omit some of the fields. */
export async function readSdkIframeServerHealth({
  port,
  token,
}: SdkIframePortFile): Promise<SdkIframeHealth | undefined> {
  try {
    const signal = AbortSignal.timeout(healthTimeoutMs);
    const response = await fetch(`${serverUrl(port)}/api/health`, {
      signal,
      headers: bearerHeader(token),
    });
    const health: unknown = await response.json();
    const isOurs =
      response.ok && isRecord(health) && health.ok === true && health.name === SERVER_NAME;
    return isOurs ? (health as unknown as SdkIframeHealth) : undefined;
  } catch {
    return undefined;
  }
}

/** The fields of `expected` for which the server reports another path, or none. */
export function findIdentityMismatches(
  actual: Partial<SdkIframeServerIdentity>,
  expected: Partial<SdkIframeServerIdentity>,
): string[] {
  return IDENTITY_FIELDS.filter((field) => {
    const path = normalizePath(expected[field]);
    return field in expected && (path === undefined || path !== normalizePath(actual[field]));
  });
}

/** A server started by hand reports its require base as a file URL. */
function normalizePath(value: unknown): string | undefined {
  if (!isText(value)) return undefined;
  try {
    return resolve(value.startsWith('file://') ? fileURLToPath(value) : value);
  } catch {
    return undefined;
  }
}
