// Remembers each app's last agent conversation, and decides whether a run may resume it.
// Bookkeeping never fails a run: an unreadable record is absent, and a failed write is logged.
import { rmSync, statSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { replaceFileSync } from '@kivostrell/node-kit/atomic-write';
import { readJsonObject } from '@kivostrell/node-kit/json-file';
import { isSafeId } from '../../contracts/authoring/ids.ts';
import { SSE_SCHEMA_VERSION } from '../../contracts/authoring/run-events.ts';
import { WORKSPACE_FILES } from '../../contracts/authoring/workspace.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { isText } from '../../contracts/records.ts';
import { AUTHORING_RESUME_REQUEST_BYTE_LIMIT } from '../model-proxy/anthropic-proxy.ts';
import { type AuthoringRunStore, hashRunConfig } from '../runs/run-store.ts';

export const AUTHORING_RESUME_TURN_LIMIT = 12;

/** What a session must have in common with a run. A value that is missing never blocks reuse. */
type SessionContext = {
  runtimeMode?: string;
  cwd?: string;
  configHash?: string;
  workspaceGeneration?: string;
};

type SdkSessionMeta = SessionContext & {
  sessionId?: string;
  providerSessionId?: string;
  resumeUseCount?: number;
  lastProxyRequestBytes?: number;
  proxyRequestOverflowAt?: string;
  [field: string]: unknown;
};

/** These describe one conversation's use, and don't carry over to another. */
const runtimeFields = [
  'resumeUseCount',
  'lastResumeUsedAt',
  'lastProxyRequestBytes',
  'lastProxyRequestAt',
  'proxyRequestOverflowAt',
  'proxyRequestOverflowBytes',
  'recoverableContextOverflowAt',
  'recoverableContextOverflowReason',
];
const legacyFileName = '.quarnstrell-sdk-session.json';

export class SdkSessions {
  readonly #store: AuthoringRunStore;
  /** Holds a second copy of each record. */
  readonly #metaRoot: string;
  readonly #draftsRoot: string;

  constructor(store: AuthoringRunStore, { draftsRoot }: { draftsRoot: string }) {
    this.#store = store;
    this.#draftsRoot = draftsRoot;
    this.#metaRoot = join(dirname(draftsRoot), 'sessions');
  }

  readSdkSessionMeta(appId: string): SdkSessionMeta | null {
    if (!isSafeId(appId)) return null;
    return this.#readCurrent(appId) ?? this.#migrateLegacyFile(appId);
  }

  readSdkSessionId(appId: string, expected: SessionContext = {}): string | null {
    const meta = this.readSdkSessionMeta(appId);
    return reusableProviderSession({ ...meta, providerSessionId: idOf(meta) }, expected);
  }

  writeSdkSessionId(appId: string, sessionId: string, fields: SdkSessionMeta = {}): void {
    if (!sessionId || !isSafeId(appId)) return;
    const next = {
      schemaVersion: SSE_SCHEMA_VERSION,
      sessionId,
      runtimeMode: 'sdk',
      appId,
      ...fields,
    };
    const previous = this.#readCurrent(appId);
    const kept: SdkSessionMeta = previous && isSameConversation(previous, next) ? previous : {};
    const payload = {
      // Undefined values remove the fields from the stored copy.
      ...Object.fromEntries(runtimeFields.map((field) => [field, kept[field]])),
      ...next,
      updatedAt: new Date().toISOString(),
    };
    logFailure(appId, () => this.#store.writeSession('sdk', appId, payload));
    logFailure(appId, () =>
      replaceFileSync(this.#metaPath(appId), JSON.stringify(payload, null, 2)),
    );
  }

  updateSdkSessionMeta(appId: string, patch: object): SdkSessionMeta | null {
    const meta = this.readSdkSessionMeta(appId);
    const sessionId = idOf(meta);
    if (!sessionId) return null;
    const updated = { ...meta, ...patch, sessionId };
    this.writeSdkSessionId(appId, sessionId, updated);
    return updated;
  }

  clearSdkSessionId(appId: string): void {
    if (!isSafeId(appId)) return;
    this.#store.clearSession('sdk', appId);
    logFailure(appId, () => rmSync(this.#metaPath(appId), { force: true }));
  }

  markSdkSessionResumeUsed(appId: string, sessionId: string): SdkSessionMeta | null {
    const meta = this.readSdkSessionMeta(appId);
    if (!meta || idOf(meta) !== sessionId) return null;
    return this.updateSdkSessionMeta(appId, {
      resumeUseCount: (meta.resumeUseCount ?? 0) + 1,
      lastResumeUsedAt: new Date().toISOString(),
    });
  }

  /** Forgets a session that has grown too large or was resumed too often. */
  readSdkSessionIdWithResumeBudget(
    appId: string,
    expected?: SessionContext,
    { markUsed = false, context = 'resume' } = {},
  ): string | null {
    const meta = this.readSdkSessionMeta(appId);
    const reason = meta && shouldSkipAuthoringResume(meta);
    if (reason) {
      this.clearSdkSessionId(appId);
      console.log(
        `[chat] skipped SDK provider resume appId=${appId} context=${context} reason=${reason} bytes=${meta.lastProxyRequestBytes || '-'} turns=${meta.resumeUseCount || '-'}`,
      );
      return null;
    }
    const sessionId = this.readSdkSessionId(appId, expected);
    if (sessionId && markUsed) this.markSdkSessionResumeUsed(appId, sessionId);
    return sessionId;
  }

  #readCurrent(appId: string): SdkSessionMeta | undefined {
    const stored = this.#store.readSession('sdk', appId);
    if (idOf(stored)) return stored;
    const copy = readJsonObject<SdkSessionMeta>(this.#metaPath(appId));
    if (copy) logFailure(appId, () => this.#store.writeSession('sdk', appId, copy));
    return copy;
  }

  #migrateLegacyFile(appId: string): SdkSessionMeta | null {
    const path = join(this.#draftsRoot, appId, legacyFileName);
    const legacy = readJsonObject<SdkSessionMeta>(path);
    if (legacy) logFailure(appId, () => rmSync(path));
    if (!isText(legacy?.sessionId)) return null;
    this.writeSdkSessionId(appId, legacy.sessionId);
    return { sessionId: legacy.sessionId, migratedFromLegacy: true };
  }

  #metaPath(appId: string): string {
    return join(this.#metaRoot, `${appId}.json`);
  }
}

export function reusableProviderSession(
  record: SessionContext & { providerSessionId?: string },
  expected: SessionContext,
): string | null {
  const pairs = [
    [record.runtimeMode, expected.runtimeMode],
    [record.cwd && resolve(record.cwd), expected.cwd && resolve(expected.cwd)],
    [record.configHash, expected.configHash],
    [record.workspaceGeneration, expected.workspaceGeneration],
  ];
  const differs = pairs.some(([stored, wanted]) => stored && wanted && stored !== wanted);
  return differs ? null : record.providerSessionId || null;
}

function shouldSkipAuthoringResume(meta: SdkSessionMeta) {
  const { lastProxyRequestBytes = 0, proxyRequestOverflowAt, resumeUseCount = 0 } = meta;
  if (lastProxyRequestBytes >= AUTHORING_RESUME_REQUEST_BYTE_LIMIT) {
    return 'resume_request_too_large';
  }
  if (proxyRequestOverflowAt) return 'previous_resume_context_overflow';
  return resumeUseCount >= AUTHORING_RESUME_TURN_LIMIT ? 'resume_turn_limit' : null;
}

/** Changes whenever a prepare rewrites the workspace lock. */
export function getWorkspaceGeneration(cwd: string | undefined): string {
  if (!cwd) return 'none';
  const lock = statSync(join(cwd, WORKSPACE_FILES.lock), { throwIfNoEntry: false });
  const state = lock ? `${lock.size}:${Math.floor(lock.mtimeMs)}` : 'missing';
  return hashRunConfig([`${WORKSPACE_FILES.lock}:${state}`]);
}

const idOf = (meta: SdkSessionMeta | null | undefined) =>
  meta?.sessionId || meta?.providerSessionId;

const isSameConversation = (previous: SdkSessionMeta, next: SdkSessionMeta) =>
  idOf(previous) === idOf(next) &&
  [previous, next].every(({ runtimeMode = 'sdk' }) => runtimeMode === 'sdk') &&
  previous.configHash === next.configHash &&
  previous.workspaceGeneration === next.workspaceGeneration;

function logFailure(appId: string, write: () => unknown): void {
  try {
    write();
  } catch (error) {
    console.warn(`[chat] failed to persist SDK session for ${appId}: ${messageOf(error)}`);
  }
}
