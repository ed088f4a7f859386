// An app's files as the registry reads and writes them. Nothing here throws: failures are logged.
import { parseJson } from '../../../contracts/markers/grammar.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { isRecord } from '../../../contracts/records.ts';
import { desktopAPI } from '../../desktop-api.ts';

type Reply = { ok: true } | { ok: false; error?: string };

/** False outside the desktop, where there are no app files. */
export const hasDesktopAppDiskApi = (): boolean => desktopAPI()?.appHtmlRead !== undefined;

/** Undefined when the page is missing or could not be read. */
export async function loadAppHtml(appId: string): Promise<string | undefined> {
  try {
    return (await desktopAPI()?.appHtmlRead?.(appId)) ?? undefined;
  } catch (error) {
    console.error(`[app-store] reading the page of ${appId} failed:`, messageOf(error));
    return undefined;
  }
}

/** A file directly in the app's branch copy. */
export async function readAppFile(appId: string, name: string): Promise<string | undefined> {
  const reading = desktopAPI()?.kivoagentReadAppFile?.(appId, name);
  return (await reading?.catch(() => null)) ?? undefined;
}

export function persistAppSession(appId: string, session: object): void {
  const writing = desktopAPI()?.appSessionWrite?.(appId, toJsonFile(session));
  void failureOf(`writing the session of ${appId}`, writing);
}

export async function loadAppSession(appId: string): Promise<Record<string, unknown> | undefined> {
  const reading = desktopAPI()?.appSessionRead?.(appId);
  const session = parseJson((await reading?.catch(() => null)) ?? '');
  return isRecord(session) ? session : undefined;
}

export const toJsonFile = (value: object): string => JSON.stringify(value, null, 2);

/** Waits for a request to the main process; logs and returns its error, if any. */
export async function failureOf(
  action: string,
  request: Promise<Reply> | undefined,
): Promise<string | undefined> {
  const reply = await request?.catch((error): Reply => ({ ok: false, error: messageOf(error) }));
  if (!reply || reply.ok) return undefined;
  const error = reply.error ?? 'unknown';
  console.warn(`[app-store] ${action} failed: ${error}`);
  return error;
}

export function trackEvent(type: string, data: Record<string, unknown>): void {
  desktopAPI()
    ?.trackEvent?.(type, data)
    .catch(() => {});
}
