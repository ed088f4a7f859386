// One-way messages of app pages: diagnostics, app actions and the element picker's events.
import { isRecord } from '../../contracts/records.ts';
import { pushToShell } from '../ipc/push.ts';
import type { Caller } from '../ipc/registry.ts';
import { appendSandboxRuntimeTrace } from '../logs/sandbox-trace.ts';

export function forwardPageMessage({ appId }: Caller, message: unknown): void {
  if (!appId || !isRecord(message)) return;
  const { type, action, payload, diagnostics } = message;
  if (type === 'kivo:diagnostic') {
    const list = Array.isArray(diagnostics) ? diagnostics : [];
    const detail = { count: list.length, diagnostics: list.slice(0, 10) };
    const status = list.length > 0 ? 'error' : 'ok';
    appendSandboxRuntimeTrace(appId, 'runtime_diagnostic', type, status, detail);
    pushToShell('kivo:app-diagnostic', { appId, diagnostics });
  } else if (type === 'kivo:action') {
    pushToShell('kivo:app-action', { appId, action, payload });
  } else if (typeof type === 'string' && type.startsWith('qv:')) {
    console.log(`[kivo-app-view] Forwarding ${type.slice(0, 80)} from ${appId}`);
    pushToShell('kivo:element-selected', { appId, type, payload });
  }
}
