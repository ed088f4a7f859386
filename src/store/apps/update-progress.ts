import { create } from 'zustand';
import type { AppUpdateProgress } from '../../../contracts/ipc/app-update.ts';

/** By app id: the updates that are being downloaded or installed. */
export const useAppUpdateProgress = create<Record<string, AppUpdateProgress | undefined>>(
  () => ({}),
);

export const noteUpdateProgress = (progress: AppUpdateProgress): void =>
  useAppUpdateProgress.setState({
    [progress.app_id]: progress.step === 'ended' ? undefined : progress,
  });
