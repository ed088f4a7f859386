// Keeps the documents that apps have open: a private working copy of each, and its snapshots.
import { randomBytes, randomUUID } from 'node:crypto';
import { copyFile, mkdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { atomicCopy } from '@kivostrell/node-kit/atomic-write';
import type { ActionPayload } from '../../contracts/app-bridge/actions.ts';
import { withFolderLock } from '../app-home/container-lock.ts';
import { describeDocument, safeName } from './document-types.ts';
import { LOCAL_ASSETS_COMPONENT } from './engine-status.ts';
import {
  getOfficeSessionsRoot,
  type PathOwner,
  resolveTrustedSourcePath,
} from './trusted-paths.ts';

const MAX_BODY_BYTES = 100 * 2 ** 20;
const MAX_SNAPSHOTS_PER_SESSION = 20;
/** Only reported to callers, as `expiresAt`: a session lives until it is disposed of. */
const TOKEN_TTL_MS = 30 * 60_000;

interface OfficeSnapshot {
  snapshotId: string;
  label: string;
  path: string;
  version: number;
  createdAt: string;
}

interface OfficeSession {
  sessionId: string;
  appId: string;
  document: ReturnType<typeof describeDocument>;
  workspacePath: string;
  sourcePath: string | null;
  version: number;
  size: number;
  createdAt: string;
  /** The time of the last restore or replacement. */
  savedAt: string | null;
  /** Oldest first. */
  snapshots: OfficeSnapshot[];
}

const workspaceOf = (sessionId: string) => join(getOfficeSessionsRoot(), 'workspace', sessionId);
const snapshotsOf = (sessionId: string) => join(getOfficeSessionsRoot(), 'snapshots', sessionId);

/** A session exists only for the app that has created it. */
class KivoOfficeRuntimeHost {
  readonly #sessions = new Map<string, OfficeSession>();

  get sessionCount(): number {
    return this.#sessions.size;
  }

  ownerOf(appId: string): PathOwner {
    const sessionFolders = [...this.#sessions.values()]
      .filter((session) => session.appId === appId)
      .flatMap(({ sessionId }) => [workspaceOf(sessionId), snapshotsOf(sessionId)]);
    return { appId, sessionFolders };
  }

  async createSession(appId: string, input: ActionPayload<'office.createSession'>) {
    const sourcePath = input.sourcePath ? await this.#findSource(appId, input.sourcePath) : null;
    const bytes = Buffer.from(sourcePath ? '' : (input.base64 ?? ''), 'base64');
    if (bytes.length > MAX_BODY_BYTES) throw new Error(`document exceeds ${MAX_BODY_BYTES} bytes`);

    const sessionId = `qd-${randomUUID()}`;
    const document = describeDocument(safeName(input.name), input);
    const workspacePath = join(workspaceOf(sessionId), document.name);
    await mkdir(workspaceOf(sessionId), { recursive: true });
    await (sourcePath ? copyIn(sourcePath, workspacePath) : writeFile(workspacePath, bytes));
    const session: OfficeSession = {
      sessionId,
      appId,
      document,
      workspacePath,
      sourcePath,
      version: 1,
      size: (await stat(workspacePath)).size,
      createdAt: new Date().toISOString(),
      savedAt: null,
      snapshots: [],
    };
    await takeSnapshot(session, 'import');
    this.#sessions.set(sessionId, session);
    return publicView(session);
  }

  getSession(appId: string, sessionId: string) {
    const session = this.#find(appId, sessionId);
    return session ? publicView(session) : null;
  }

  /** The snapshots stay on disk. */
  disposeSession(appId: string, sessionId: string) {
    return withFolderLock(workspaceOf(sessionId), async () => {
      const disposed = !!this.#find(appId, sessionId) && this.#sessions.delete(sessionId);
      if (disposed) await rm(workspaceOf(sessionId), { recursive: true, force: true });
      return { ok: true as const, disposed };
    });
  }

  exportSession(appId: string, sessionId: string) {
    return this.#use(appId, sessionId, async ({ workspacePath, document, version }) => {
      if ((await stat(workspacePath)).size > MAX_BODY_BYTES) {
        throw new Error(`export exceeds ${MAX_BODY_BYTES} bytes; use file export flow instead.`);
      }
      const bytes = await readFile(workspacePath);
      const { name, mimeType } = document;
      return { name, mimeType, base64: bytes.toString('base64'), size: bytes.length, version };
    });
  }

  snapshotSession(appId: string, sessionId: string, label = 'snapshot') {
    return this.#use(appId, sessionId, (session) => takeSnapshot(session, label));
  }

  restoreSession(appId: string, sessionId: string, snapshotId: string) {
    return this.#use(appId, sessionId, async (session) => {
      const snapshot = session.snapshots.find((one) => one.snapshotId === snapshotId);
      if (!snapshot) throw new Error(`snapshot not found: ${snapshotId}`);
      await replaceContent(session, snapshot.path);
      return publicView(session);
    });
  }

  replaceSessionFile(appId: string, sessionId: string, given: string) {
    return this.#use(appId, sessionId, async (session) => {
      const sourcePath = await this.#findSource(appId, given);
      await takeSnapshot(session, 'before-replace-session-file');
      await replaceContent(session, sourcePath);
      session.sourcePath = sourcePath;
      return publicView(session);
    });
  }

  #find(appId: string, sessionId: string): OfficeSession | undefined {
    const session = this.#sessions.get(sessionId);
    return session?.appId === appId ? session : undefined;
  }

  /** One operation at a time per session, so that none reads a half-written copy. */
  #use<T>(appId: string, sessionId: string, work: (session: OfficeSession) => Promise<T>) {
    return withFolderLock(workspaceOf(sessionId), () => {
      const session = this.#find(appId, sessionId);
      if (!session) throw new Error(`session not found: ${sessionId}`);
      return work(session);
    });
  }

  async #findSource(appId: string, given: string): Promise<string> {
    const path = resolveTrustedSourcePath(this.ownerOf(appId), given);
    const facts = await stat(path).catch(() => undefined);
    if (!facts?.isFile()) throw new Error('sourcePath does not exist.');
    return path;
  }
}

let host: KivoOfficeRuntimeHost | undefined;
export const getKivoOfficeRuntimeHost = () => (host ??= new KivoOfficeRuntimeHost());

async function takeSnapshot(session: OfficeSession, label: string): Promise<OfficeSnapshot> {
  const { sessionId, workspacePath, version, snapshots } = session;
  const snapshotId = `snap-${Date.now()}-${randomBytes(4).toString('hex')}`;
  const path = join(snapshotsOf(sessionId), snapshotId + extname(workspacePath));
  await mkdir(snapshotsOf(sessionId), { recursive: true });
  await copyFile(workspacePath, path);
  const snapshot = { snapshotId, label, path, version, createdAt: new Date().toISOString() };
  snapshots.push(snapshot);
  const dropped = snapshots.splice(0, snapshots.length - MAX_SNAPSHOTS_PER_SESSION);
  await Promise.all(dropped.map((old) => rm(old.path, { force: true })));
  return snapshot;
}

async function replaceContent(session: OfficeSession, source: string): Promise<void> {
  await copyIn(source, session.workspacePath);
  session.size = (await stat(session.workspacePath)).size;
  session.version++;
  session.savedAt = new Date().toISOString();
}

/** The working copy must be writable even if its source is not. */
const copyIn = (source: string, workspacePath: string) =>
  atomicCopy(source, workspacePath, { mode: 0o600 });

function publicView(session: OfficeSession) {
  const { sessionId, version, size, workspacePath, sourcePath, savedAt, createdAt } = session;
  const updatedAt = savedAt ?? createdAt;
  return {
    sessionId,
    ...session.document,
    editorUrl: null,
    fileUrl: '',
    callbackUrl: '',
    version,
    size,
    dirty: false,
    workspacePath,
    sourcePath,
    savedAt,
    createdAt,
    updatedAt,
    expiresAt: Date.parse(updatedAt) + TOKEN_TTL_MS,
    snapshots: session.snapshots.map(({ path, ...snapshot }) => snapshot),
    provider: LOCAL_ASSETS_COMPONENT.id,
    component: LOCAL_ASSETS_COMPONENT,
  };
}
