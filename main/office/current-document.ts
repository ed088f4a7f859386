// Asks an app which document it shows, and has it load that document again.
import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import type { HostOwnedToolContext, SessionRecord } from '@kivostrell/agent-sdk/host';
import { isRecord, isText } from '../../contracts/records.ts';
import { bridgeProxyDispatch } from '../mcp-proxy/bridge-proxy.ts';
import { SNAPSHOT_TOOL } from './entry.ts';

const reloadTool = 'reloadActiveDocumentFromSource';
const callTimeoutMs = 30_000;

const recentPaths = new WeakMap<SessionRecord, string>();

/** An app that is still loading the last edit may not answer; its last answer then holds. */
export async function resolveCurrentDocumentTarget(
  session: SessionRecord,
  context: HostOwnedToolContext,
) {
  const snapshot = await context.invokeSessionTool(SNAPSHOT_TOOL, {}, callTimeoutMs);
  const shown = snapshot.ok ? findOriginalPath(snapshot.data) : undefined;
  if (shown) recentPaths.set(session, shown);
  const path = shown ?? recentPaths.get(session);
  if (!path) throw new Error('no current document is known: open one in the app first');
  return { path, snapshotFromCache: !shown };
}

/** The answer of an exported tool arrives without its `{ ok, data }` wrapper. */
function findOriginalPath(answer: unknown): string | undefined {
  if (!isRecord(answer)) return undefined;
  const { activeDocument } = isRecord(answer.data) ? answer.data : answer;
  const path = isRecord(activeDocument) && activeDocument.originalPath;
  return isText(path) ? path : undefined;
}

/** `path` is the app's name for the document, and `file` its real path. */
export async function reloadCurrentDocument(
  context: HostOwnedToolContext,
  { path, file }: { path: string; file: string },
  reason: string,
): Promise<unknown> {
  const args = {
    sourcePath: path,
    originalPath: path,
    documentPath: path,
    contentEncoding: 'base64',
    contentBase64: await readFile(file, 'base64'),
    reason,
  };
  const envelope = { invokeId: randomUUID(), toolName: reloadTool, args, timestamp: Date.now() };
  // Without the run's signal: the file has changed, so the app must reload even after a stop.
  const direct = await bridgeProxyDispatch(context.appId, envelope, undefined, callTimeoutMs);
  const isRefused = isRecord(direct.result) && direct.result.ok === false;
  if (direct.state === 'ok' && !isRefused) return direct.result ?? { ok: true };
  return context.invokeSessionTool(reloadTool, args, callTimeoutMs);
}
