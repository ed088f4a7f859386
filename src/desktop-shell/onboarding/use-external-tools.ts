import { useEffect, useState } from 'react';
import type { ToolState } from '../../../contracts/ipc/cli-tools.ts';
import { desktopAPI } from '../../desktop-api.ts';

const MAX_LOG_LENGTH = 2_000;

/** What the main process knows about the outside AI tools. A failed request changes nothing. */
export function useExternalTools() {
  const [tools, setTools] = useState<ToolState[]>([]);
  const [detected, setDetected] = useState<string[]>([]);
  const [canInstall, setCanInstall] = useState(false);
  const [isLoading, setLoading] = useState(true);
  const [isRefreshing, setRefreshing] = useState(false);
  const [isInstalling, setInstalling] = useState(false);
  const [installLog, setInstallLog] = useState('');

  useEffect(() => {
    const api = desktopAPI();
    void Promise.allSettled([
      api?.cliGetSetupState?.().then((state) => setTools(state?.tools ?? [])),
      api?.cliDetectTools?.().then(setDetected),
      api?.cliDetectClaudeCode?.().then((found) => setCanInstall(found.canInstall)),
    ]).then(() => setLoading(false));
    return api?.cliOnInstallProgress?.(({ line }) =>
      setInstallLog((log) => `${log}${line}\n`.slice(-MAX_LOG_LENGTH)),
    );
  }, []);

  async function rescan() {
    const api = desktopAPI();
    setRefreshing(true);
    const reply = await api?.cliRerunSetup?.().catch(() => undefined);
    if (reply?.ok) setTools(reply.data.tools);
    await api?.cliDetectTools?.().then(setDetected, () => {});
    setRefreshing(false);
  }

  async function install() {
    const api = desktopAPI();
    setInstalling(true);
    setInstallLog('');
    const confirmation = await api?.cliConfirmInstallClaudeCode?.().catch(() => undefined);
    if (confirmation) {
      const { token } = confirmation;
      const reply = await api?.cliInstallClaudeCode?.({ token }).catch(() => undefined);
      if (reply?.ok) await api?.cliDetectTools?.().then(setDetected, () => {});
    } else setInstallLog('failed to acquire confirmation token');
    setInstalling(false);
  }

  const state = { tools, detected, canInstall, isLoading, isRefreshing, isInstalling, installLog };
  return { ...state, rescan, install };
}
