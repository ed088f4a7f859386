// The main chat and the IM chats are not apps, but their agent writes files for the user. They go
// to separate folders, where they cannot be mistaken for an app.
import { mkdir, rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import type { FileBroker } from '@kivostrell/kivoagent';
import { atomicWrite } from '@kivostrell/node-kit/atomic-write';
import { isReallyWithin } from '@kivostrell/node-kit/path-containment';
import { isUuidV4 } from '../../contracts/publish/lineage-check.ts';
import { resolveInside } from '../app-home/app-paths.ts';
import { describeLeftData, getDeletedAppTombstone, wasDeleted } from '../app-index/tombstones.ts';
import { FileBrokerError } from '../file-broker/failure.ts';
import { findChatDir } from './engine-folders.ts';
import { runOpContext } from './runs/run-scope.ts';

/** Routes a chat's files to its folder and all others to the apps' file broker. */
export function withMainChatFiles(apps: FileBroker): FileBroker {
  const locate = (folder: string, relativePath: string) => {
    const path = resolveInside(folder, relativePath);
    if (path && path !== folder && isReallyWithin(folder, path)) return path;
    throw new FileBrokerError('path_denied', `"${relativePath}" is no file of this chat`);
  };
  const findFolder = (appId: string) =>
    findChatDir(appId) && (runOpContext.getStore()?.chatDir ?? findChatDir(appId));
  /** A main chat run acquires an app on its first change to it. */
  const take = async (appId: string) => {
    const work = runOpContext.getStore()?.work;
    const mayChange = await work?.take(appId);
    if (mayChange === false) throw new FileBrokerError('io_error', 'The run was stopped.');
    work?.holdNetworkOf(appId);
  };
  return {
    getAppRev: async (appId) => (findChatDir(appId) ? 0 : apps.getAppRev(appId)),
    async writeAppFile(change) {
      const folder = findFolder(change.appId);
      if (!folder) {
        if (typeof change.content !== 'string') {
          throw new FileBrokerError('io_error', `"${change.relativePath}" is not UTF-8 text`);
        }
        refuseIdOfDeletedApp(change.appId, change.content);
        await take(change.appId);
        return apps.writeAppFile(change);
      }
      const path = locate(folder, change.relativePath);
      await mkdir(dirname(path), { recursive: true });
      await atomicWrite(path, change.content);
      return { newAppRev: 0, bytesWritten: Buffer.byteLength(change.content) };
    },
    async deleteAppFile(change) {
      const folder = findFolder(change.appId);
      if (!folder) {
        await take(change.appId);
        return apps.deleteAppFile(change);
      }
      await rm(locate(folder, change.relativePath));
      return { newAppRev: 0 };
    },
  };
}

/**
 * What a deleted app has saved waits for its return, as `same-id.ts` has it. Another app must not begin
 * with that, so the first file that brings the app back names its lineage.
 */
function refuseIdOfDeletedApp(appId: string, content: string): void {
  if (!wasDeleted(appId)) return;
  const { lineage = '' } = getDeletedAppTombstone(appId) ?? {};
  if (isUuidV4(lineage) && content.includes(lineage)) return;
  throw new FileBrokerError('path_denied', describeLeftData(appId));
}
