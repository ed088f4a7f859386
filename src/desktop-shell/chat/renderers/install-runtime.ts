import { create } from 'zustand';
import type {
  RuntimeInstallApi,
  RuntimeInstallProgress,
  RuntimeLanguage,
} from '../../../../contracts/engine/runtime-install.ts';
import { messageOf } from '../../../../contracts/message-of.ts';
import { desktopAPI } from '../../../desktop-api.ts';

/** By the card's message, since the list unmounts a card that scrolls out of sight. */
export const useRuntimeInstalls = create<Record<string, RuntimeInstallProgress>>(() => ({}));

export function findRuntimeInstaller(): RuntimeInstallApi | undefined {
  const api: object = desktopAPI() ?? {};
  return 'kivoagentRuntimeInstall' in api ? (api as RuntimeInstallApi) : undefined;
}

/** The last record that `onProgress` gets is always `success`, `failed` or `cancelled`. */
export async function installRuntime(
  installer: RuntimeInstallApi,
  language: RuntimeLanguage,
  onProgress: (progress: RuntimeInstallProgress) => void,
): Promise<void> {
  let last: RuntimeInstallProgress = { status: 'idle' };
  onProgress(last);
  const unsubscribe = installer.kivoagentRuntimeOnProgress((event) => {
    if (event.language !== language) return;
    last = event.progress;
    onProgress(last);
  });
  const { ok, ...failure } = await installer
    .kivoagentRuntimeInstall(language)
    .catch((error) => ({ ok: false, errorDetail: messageOf(error) }));
  unsubscribe();
  if (last.status === 'cancelled') return;
  onProgress(ok ? { ...last, status: 'success' } : { ...failure, status: 'failed' });
}
