// Installs a Python or Node.js for the agent's code execution, at the user's request in the chat.
import type {
  RuntimeInstallProgress,
  RuntimeInstallReply,
  RuntimeLanguage,
} from '../../contracts/engine/runtime-install.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { getKivoAgentEngine } from '../engine-bridge/engine-bridge.ts';
import { InstallError } from '../host-process/managed/install-error.ts';
import { pushToShell } from '../ipc/push.ts';
import { handleOrReject } from '../ipc/registry.ts';

let latestInstall: AbortController | undefined;

export function start(): void {
  handleOrReject('kivoagent:runtime:install', install);
}

async function install(language: RuntimeLanguage): Promise<RuntimeInstallReply> {
  if (language !== 'python' && language !== 'node') {
    return { ok: false, errorCode: 'INVALID_INPUT', errorDetail: `invalid language ${language}` };
  }
  latestInstall?.abort();
  latestInstall = new AbortController();
  const { signal } = latestInstall;
  const report = (progress: RuntimeInstallProgress) =>
    pushToShell('kivoagent:runtime:progress', { language, progress });
  try {
    const { installRuntime } = await import('./installer.ts');
    const { resolvedBin, isPartial } = await installRuntime(language, signal, report);
    await refreshEngine(report);
    const partial = isPartial && { partialOfficeInstall: true };
    report({ status: 'success', message: 'Installed', percent: 100, ...partial });
    return { ok: true, resolvedBin, ...(isPartial && { officePackagesPartial: true }) };
  } catch (error) {
    const code = error instanceof InstallError ? error.code : 'UNKNOWN';
    const failure = {
      errorCode: signal.aborted ? 'CANCELLED' : code,
      errorDetail: messageOf(error),
    };
    report({ status: signal.aborted ? 'cancelled' : 'failed', ...failure });
    return { ok: false, ...failure };
  }
}

async function refreshEngine(report: (progress: RuntimeInstallProgress) => void): Promise<void> {
  const engine = getKivoAgentEngine();
  if (!engine) return;
  report({ status: 'refreshing', message: 'Refreshing engine shell profile' });
  await engine.refreshShellProfile().catch((error) => {
    const reason = messageOf(error);
    console.warn(`[runtime-install] refreshShellProfile failed (install succeeded): ${reason}`);
  });
}
