// Validates what several routes take from a request. A refusal is thrown, and becomes the response.
import { mkdirSync } from 'node:fs';
import { join, resolve } from 'node:path';
import type { HonoRequest } from 'hono';
import { HTTPException } from 'hono/http-exception';
import { isSafeId } from '../../contracts/authoring/ids.ts';
import { noteReadOthers } from '../../contracts/authoring/read-others.ts';
import { isOneOf, isRecord, isText } from '../../contracts/records.ts';
import { LOCALES, type Locale } from '../../contracts/texts/translator.ts';
import type { ServerConfig } from './config.ts';

const PERMISSION_MODES = [
  'default',
  'acceptEdits',
  'bypassPermissions',
  'plan',
  'dontAsk',
  'auto',
] as const;

type PermissionMode = (typeof PERMISSION_MODES)[number];

/** Throw it to respond with status 400 and `{ error }`. */
export const badRequest = (message: string) => new HTTPException(400, { message });
export const conflict = (message: string) => new HTTPException(409, { message });

/** A missing or malformed body reads as empty, so that the route names the field it needs. */
export async function readJsonBody(request: HonoRequest): Promise<Record<string, unknown>> {
  const body: unknown = await request.json().catch(() => undefined);
  return isRecord(body) ? body : {};
}

/** A web page can post a form or plain text to any address without a preflight request. */
export function requireJsonContentType(request: HonoRequest): void {
  if (request.header('Content-Type')?.toLowerCase().startsWith('application/json')) return;
  throw new HTTPException(415, { message: 'Content-Type must be application/json' });
}

/** The language of what the user reads. */
export const readLocale = ({ locale }: Record<string, unknown>): Locale =>
  isOneOf(LOCALES, locale) ? locale : 'zh';

export function requireRunId(value: unknown): string {
  if (!isSafeId(value)) throw badRequest('invalid runId');
  return value;
}

/** The workspace of a request, created if needed. Undefined if it names none and need not. */
export function resolveCwd(
  { isStrictAppId, draftsRoot }: Pick<ServerConfig, 'isStrictAppId' | 'draftsRoot'>,
  { cwd, appId, hasPastedText }: { cwd?: unknown; appId?: unknown; hasPastedText?: unknown },
): string | undefined {
  if (isStrictAppId) {
    if (cwd !== undefined) throw badRequest('cwd is not accepted when STRICT_APP_ID=1');
    if (!isText(appId)) throw badRequest('appId is required when STRICT_APP_ID=1');
  }
  if (!isText(cwd) && typeof appId !== 'string') return undefined;
  const workspace = isText(cwd) ? resolve(cwd) : ensureWorkspace(draftsRoot, `${appId}`);
  if (hasPastedText === true) noteReadOthers(workspace);
  return workspace;
}

export function ensureWorkspace(draftsRoot: string, appId: string): string {
  if (!isSafeId(appId)) throw badRequest('invalid appId (must match /^[A-Za-z0-9._-]+$/)');
  const workspace = join(draftsRoot, appId);
  mkdirSync(workspace, { recursive: true });
  return workspace;
}

/** An invalid mode is refused, never replaced by the default. */
export function resolvePermissionMode(
  { defaultPermissionMode }: Pick<ServerConfig, 'defaultPermissionMode'>,
  requested: unknown,
): PermissionMode {
  const isRequested = (requested ?? '') !== '';
  const mode = isRequested ? requested : defaultPermissionMode || 'bypassPermissions';
  if (isOneOf(PERMISSION_MODES, mode)) return mode;
  const name = isRequested ? 'permissionMode' : 'SDK_PERMISSION_MODE';
  throw badRequest(`${name} must be one of ${PERMISSION_MODES.join(', ')}`);
}
