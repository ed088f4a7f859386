// Which files the current-document tools may touch. The app names the document, writes its agent's
// prompt and receives the edited file, so it must not get further this way than on its own.
import { stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { isAbsolute, resolve } from 'node:path';
import type { SessionRecord } from '@kivostrell/agent-sdk/host';
import { isReallyWithin, resolveRealPath } from '@kivostrell/node-kit/path-containment';
import { confirmImage } from '../app-access/consent.ts';
import { resolveAppDir } from '../app-home/app-paths.ts';
import { findDialogWindow } from '../app-views/dialog-window.ts';
import { findAgentUpload } from '../engine-bridge/uploads/agent-uploads.ts';
import { isApprovedForApp } from '../host-services/path-approvals.ts';
import { extensionOf } from './document-types.ts';
import { officePorts } from './ports.ts';
import { getKivoOfficeRuntimeHost } from './runtime-host.ts';
import { isOwnPath } from './trusted-paths.ts';

/** The real path of the app's document. `feature` names what needs a `.docx`, for the error. */
export async function resolveDocumentFile(
  appId: string,
  path: string,
  { use, feature }: { use: 'read' | 'write'; feature: string },
): Promise<string> {
  const file = resolveRealPath(resolve(path));
  if (!isAbsolute(path) || !(await canReach(appId, path, file, use))) {
    throw new Error(`the app has no ${use} access to this document: ${path}`);
  }
  if (extensionOf(file) !== '.docx') throw new Error(`${feature} .docx only: ${path}`);
  if (!(await isFile(file))) throw new Error(`document path does not exist: ${path}`);
  return file;
}

/** The real path of an image. The user is asked about one that is neither attached nor the app's. */
export async function resolveImageFile(session: SessionRecord, given: string): Promise<string> {
  const { appId, attachedPaths } = session;
  const upload = findAgentUpload(appId, given);
  const path = given.startsWith('~/')
    ? resolve(homedir(), given.slice(2))
    : (upload ?? resolve(resolveAppDir(appId), given));
  if (!(await isFile(path))) throw new Error(`image path does not exist: ${path}`);
  const file = resolveRealPath(path);
  const isAllowed =
    upload !== undefined ||
    [...attachedPaths].some((root) => isReallyWithin(root, file)) ||
    (await canReach(appId, path, file, 'read')) ||
    (await confirmImage(findDialogWindow(appId), appId, file));
  if (!isAllowed) throw new Error(`the user did not allow this image: ${path}`);
  return file;
}

async function canReach(appId: string, path: string, file: string, use: 'read' | 'write') {
  return (
    isApprovedForApp(appId, path) ||
    isOwnPath(getKivoOfficeRuntimeHost().ownerOf(appId), file) ||
    (await officePorts.isInGrantedFolder(appId, file, use))
  );
}

const isFile = async (path: string) => (await stat(path).catch(() => undefined))?.isFile();
