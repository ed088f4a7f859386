// Asks the user before an app's custom libraries are downloaded, and downloads them.
import { create } from 'zustand';
import {
  type CustomSharedLib,
  customLibraryFileName,
} from '../../../contracts/shared-libs/custom-library.ts';
import { desktopAPI } from '../../desktop-api.ts';

interface CustomLibDownloadRequest {
  appId: string;
  appName: string;
  libs: readonly CustomSharedLib[];
}

interface PendingDownload extends CustomLibDownloadRequest {
  onComplete(isDownloaded: boolean): void;
  /** Set while downloading; `current` counts from 1. */
  progress?: { current: number; total: number; name: string };
  failedCount?: number;
}

/** The dialog shows the first request; later ones wait for their turn. */
export const useCustomLibDownloads = create<{ queue: readonly PendingDownload[] }>(() => ({
  queue: [],
}));

/** True when every library was downloaded, false when the user skipped them. */
export function requestCustomLibDownload(request: CustomLibDownloadRequest): Promise<boolean> {
  return new Promise((onComplete) =>
    useCustomLibDownloads.setState(({ queue }) => ({
      queue: [...queue, { ...request, onComplete }],
    })),
  );
}

/** Tries every library, one after the other. After a failure the request stays open. */
export async function approveDownload(): Promise<void> {
  const [request] = useCustomLibDownloads.getState().queue;
  if (!request || request.progress) return;
  const report = (state: Partial<PendingDownload>) =>
    useCustomLibDownloads.setState(({ queue }) => ({
      queue: queue.with(0, { ...request, failedCount: 0, ...state }),
    }));
  let failedCount = 0;
  for (const [index, library] of request.libs.entries()) {
    report({ progress: { current: index + 1, total: request.libs.length, name: nameOf(library) } });
    if (!(await downloadCustomLib(library))) failedCount++;
  }
  if (failedCount > 0) report({ failedCount });
  else complete(true);
}

export function skipDownload(): void {
  if (!useCustomLibDownloads.getState().queue[0]?.progress) complete(false);
}

function complete(isDownloaded: boolean): void {
  const [request, ...queue] = useCustomLibDownloads.getState().queue;
  useCustomLibDownloads.setState({ queue });
  request?.onComplete(isDownloaded);
}

async function downloadCustomLib({ id, version, cdn, cdnFallback, integrity }: CustomSharedLib) {
  const reply = await desktopAPI()
    ?.customLibDownload?.(cdn, customLibraryFileName(id, version), cdnFallback, integrity)
    .catch(() => undefined);
  return reply?.ok ?? false;
}

export const nameOf = ({ id, version }: CustomSharedLib) => `${id}@${version}`;

export const formatSize = (sizeKb: number, gap = '') =>
  sizeKb > 1024 ? `${(sizeKb / 1024).toFixed(1)}${gap}MB` : `${sizeKb}${gap}KB`;
