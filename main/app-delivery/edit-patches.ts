// Applies the agent's patches to an app's branch copy. Failures are replies that the agent can act on.
import { createHash } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { applyEditPatch } from '../../contracts/edit-patch/apply.ts';
import {
  applyEditPatchV2,
  type EditPatchV2,
  validateEditPatchV2,
} from '../../contracts/edit-patch/multi-file.ts';
import { computeRevision, type KivoEditPatch } from '../../contracts/edit-patch/patch.ts';
import { validateEditPatch } from '../../contracts/edit-patch/validate.ts';
import type {
  EditPatchApplyResult,
  EditPatchV2ApplyResult,
} from '../../contracts/ipc/app-delivery.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { isRecord, isText } from '../../contracts/records.ts';
import { readAppRevFast, resolveAppDir, resolveAppFilePath } from '../app-home/app-paths.ts';
import { buildForkManifestWrite } from '../app-index/lineage.ts';
import { FileBrokerError, type FileBrokerErrorCode } from '../file-broker/failure.ts';
import { getFileBroker } from '../file-broker/services.ts';
import { handleOrReject } from '../ipc/registry.ts';

const PAGE = 'index.html';

export function registerEditPatchIPC(): void {
  handleOrReject('edit-patch:apply', applyPagePatch);
  handleOrReject('edit-patch:revision', (appId) =>
    readBranchFile(appId, PAGE).then(computeRevision, () => null),
  );
  handleOrReject('edit-patch-v2:apply', applyFilePatches);
  handleOrReject('edit-patch-v2:revision', (appId) => String(readAppRevFast(appId)));
}

export async function applyPagePatch(
  appId: string,
  patch: KivoEditPatch,
): Promise<EditPatchApplyResult> {
  if (!isText(appId)) return failure('invalid_input', 'appId required');
  if (!isRecord(patch) || !Array.isArray(patch.operations)) {
    return failure('invalid_input', 'patch.operations required');
  }
  // Read before the page, so that the broker catches every write that overtakes this one.
  let expectedAppRev = readAppRevFast(appId);
  let page: string;
  try {
    page = await readBranchFile(appId, PAGE);
  } catch (error) {
    return failure('io_error', `read index.html: ${messageOf(error)}`);
  }
  const { errors } = validateEditPatch(patch, page);
  if (errors[0]) return failure(mapValidationError(errors[0].type), joinIssues(errors));
  const { success, html, applied, operation_results: opResults } = applyEditPatch(page, patch);
  if (!success) {
    const reason = opResults.find(({ status }) => status !== 'applied')?.message;
    return { ...failure('apply_failed', reason ?? 'applyEditPatch failed'), opResults };
  }

  const broker = getFileBroker();
  const fork = await tryFork('edit-patch', async () => {
    const { forkResult, manifestWrite } = buildForkManifestWrite(resolveAppDir(appId));
    if (manifestWrite) {
      const batch = await broker.writeMultiple({ appId, expectedAppRev, writes: [manifestWrite] });
      expectedAppRev = batch.newAppRev;
    }
    return forkResult;
  });
  try {
    const write = { appId, relativePath: PAGE, content: html, expectedAppRev };
    const { newAppRev } = await broker.writeAppFile(write);
    const contentHash = `sha256:${createHash('sha256').update(html).digest('hex')}`;
    const aiSummary = patch.ai_summary;
    return { ok: true, contentHash, newAppRev, appliedOps: applied, aiSummary, ...fork };
  } catch (error) {
    const errorType = codeOf(error) === 'rev_mismatch' ? 'rev_mismatch' : 'io_error';
    return failure(errorType, `write index.html: ${messageOf(error)}`);
  }
}

const batchErrorTypes: Partial<Record<FileBrokerErrorCode, string>> = {
  rev_mismatch: 'revision_mismatch',
  path_denied: 'path_invalid',
  size_exceeded: 'content_too_large',
};

export async function applyFilePatches(
  appId: string,
  patch: EditPatchV2,
): Promise<EditPatchV2ApplyResult> {
  if (!isText(appId)) return failure('invalid_input', 'appId required');
  if (!isRecord(patch) || !Array.isArray(patch.patches)) {
    return failure('invalid_input', 'patch.patches required');
  }
  const expectedAppRev = readAppRevFast(appId);
  const files = await readPatchedFiles(appId, patch);
  const issues = validateEditPatchV2(patch, String(expectedAppRev), files);
  if (issues[0]) {
    const opResults = issues.map(
      ({ path = '', message }) => ({ path, status: 'error', message }) as const,
    );
    return { ...failure(issues[0].type, joinIssues(issues)), opResults };
  }
  let changes: ReturnType<typeof applyEditPatchV2>;
  try {
    changes = applyEditPatchV2(patch, files);
  } catch (error) {
    return failure('apply_failed', `apply failed: ${messageOf(error)}`);
  }

  const { nextFiles, deletedPaths: deletes } = changes;
  const fork = await tryFork('edit-patch-v2', async () => {
    const { forkResult, manifestWrite } = buildForkManifestWrite(resolveAppDir(appId));
    if (!manifestWrite) return forkResult;
    // The fork would overwrite the patch's own manifest change, so it waits for the next edit.
    if (nextFiles.has(manifestWrite.relativePath)) return { forked: false };
    nextFiles.set(manifestWrite.relativePath, manifestWrite.content);
    return forkResult;
  });
  try {
    const writes = [...nextFiles].map(([relativePath, content]) => ({ relativePath, content }));
    const batch = { appId, expectedAppRev, writes, deletes, aiSummary: patch.ai_summary };
    const { newAppRev, writtenPaths, deletedPaths } = await getFileBroker().writeMultiple(batch);
    return {
      ok: true,
      newAppRev,
      appliedFiles: [...writtenPaths, ...deletedPaths.map((path) => `-${path}`)],
      opResults: [
        ...writtenPaths.map((path) => ({ path, status: 'written' }) as const),
        ...deletedPaths.map((path) => ({ path, status: 'deleted' }) as const),
      ],
      ...fork,
    };
  } catch (error) {
    const errorType = batchErrorTypes[codeOf(error)] ?? 'apply_failed';
    return failure(errorType, `write-multi: ${messageOf(error)}`);
  }
}

async function readBranchFile(appId: string, relativePath: string): Promise<string> {
  const path = resolveAppFilePath(appId, relativePath);
  if (!path) throw new Error(`${relativePath} path invalid`);
  return readFile(path, 'utf8');
}

/** Leaves out what cannot be read: the validator decides whether an entry needs its file. */
async function readPatchedFiles(appId: string, { patches }: EditPatchV2) {
  const files = new Map<string, string>();
  for (const path of patches.map((patch) => patch?.path).filter(isText)) {
    const text = await readBranchFile(appId, path).catch(() => undefined);
    if (text !== undefined) files.set(path, text);
  }
  return files;
}

type Fork = ReturnType<typeof buildForkManifestWrite>['forkResult'];

/** A failed fork never fails the patch. */
function tryFork(tag: string, fork: () => Promise<Fork>): Promise<Fork> {
  return fork().catch((error) => {
    console.warn(`[${tag}] fork check failed, continuing: ${messageOf(error)}`);
    return { forked: false };
  });
}

const mapValidationError = (type: string) =>
  ['revision_mismatch', 'selector_not_found', 'content_too_large'].includes(type)
    ? type
    : 'validation_failed';

const failure = (errorType: string, error: string) => ({ ok: false, errorType, error }) as const;
const codeOf = (error: unknown) => (error instanceof FileBrokerError ? error.code : 'io_error');
const joinIssues = (issues: { type: string; message: string }[]) =>
  issues.map(({ type, message }) => `${type}: ${message}`).join('; ');
