// The connection test: one real request with the endpoint and key that a save would store.
import {
  balanceReason,
  invalidKeyReason,
  networkReasons,
  type ProbeCheckResult,
} from '../../../contracts/ipc/model-route.ts';
import { t } from '../../store/translate.ts';
import { getOnboardingProviders } from '../catalog-store.ts';
import { probeEndpoint } from '../provider-clients.ts';
import { hostOf } from '../route-helpers.ts';
import { readLiveApiKey } from '../route-keys.ts';
import { change, claimKey, getForm } from './change.ts';
import type { SetupMode } from './form.ts';
import { type SetupTarget, setupTargetOf } from './targets.ts';

const testTimeoutMs = 8000;
const slowMs = 2000;

type ConnectionTestResult = { ok: true; latencyMs: number } | { ok: false; message: string };

/** The inputs of a test or a save, or a message naming what is missing. */
export type ReadySetup =
  | {
      target: SetupTarget;
      configMode: SetupMode;
      /** The provider's label, or the generic label of custom connections. */
      label: string;
      model: string;
      /** The key to store; empty when the stored key is kept. */
      enteredKey: string;
      apiKey: string;
    }
  | { message: string };

export async function prepareSetup(): Promise<ReadySetup> {
  const form = getForm();
  const target = setupTargetOf(form, getOnboardingProviders());
  const isConnection = form.configMode === 'connection';
  if (!target && !isConnection) return { message: t('modelConfig.noProviderSelected') };
  const host = hostOf(target?.baseUrl);
  const enteredKey = claimKey(host);
  // The stored key is only used for the host it was stored for.
  const apiKey = enteredKey || (host && host === form.storedKeyHost ? await readLiveApiKey() : '');
  if (!target || !apiKey) {
    return {
      message: isConnection ? t('modelConfig.fillAddressAndKey') : t('modelConfig.fillApiKey'),
    };
  }
  const names = isConnection
    ? { label: t('modelConfig.connectionLabel'), model: form.customModel }
    : { label: form.selectedLabel, model: form.model };
  return { target, configMode: form.configMode, ...names, enteredKey, apiKey };
}

export async function runConnectionTest(): Promise<ConnectionTestResult> {
  const ready = await prepareSetup();
  return 'message' in ready ? { ok: false, message: ready.message } : testSetup(ready);
}

export async function testSetup({
  target,
  model,
  apiKey,
}: Exclude<ReadySetup, { message: string }>): Promise<ConnectionTestResult> {
  change({ testStatus: { kind: 'testing' } });
  try {
    const result = await probeEndpoint({
      ...target,
      apiKey,
      model: model || undefined,
      timeoutMs: testTimeoutMs,
    });
    const { latencyMs } = result;
    if (result.chatWorked) {
      const isSlow = latencyMs > slowMs;
      const message = `${isSlow ? t('modelConfig.connectedSlowly') : t('modelConfig.connected')} (${latencyMs}ms)`;
      change({ testStatus: { kind: isSlow ? 'slow' : 'ok', message, latencyMs } });
      return { ok: true, latencyMs };
    }
    change({ authFailed: result.status === 401 });
    return fail(reasonOf(result), latencyMs, statusOf(result));
  } catch (error) {
    return fail((error instanceof Error && error.message) || t('modelConfig.connectionFailed'));
  }
}

/** Normalizes a failure to one status: 0 unreachable, 402 out of credit, 504 no response. */
function statusOf({ error, endpointReachable, status }: ProbeCheckResult): number {
  if (!endpointReachable) return 0;
  return error === balanceReason ? 402 : (status ?? 504);
}

const networkTexts = {
  [networkReasons.ENOTFOUND]: 'hostUnknown',
  [networkReasons.EAI_AGAIN]: 'lookupFailed',
  [networkReasons.ECONNREFUSED]: 'nothingListens',
  [networkReasons.ECONNRESET]: 'connectionClosed',
  [networkReasons.EHOSTUNREACH]: 'hostUnreachable',
  [networkReasons.ENETUNREACH]: 'networkUnreachable',
  [balanceReason]: 'balanceUsedUp',
  [invalidKeyReason]: 'invalidKey',
} as const;

/** Translates the main process's English reasons. A provider's own message is left as it is. */
function localizeReason(reason: string): string {
  if (Object.hasOwn(networkTexts, reason))
    return t(`modelConfig.${networkTexts[reason as keyof typeof networkTexts]}`);
  return reason.replace(/^timeout after (\d+)ms$/, (_, ms) =>
    t('modelConfig.timedOut', { ms: String(ms) }),
  );
}

function reasonOf({ error, endpointReachable, status }: ProbeCheckResult): string {
  if (error) return localizeReason(error);
  return endpointReachable
    ? t('modelConfig.chatFailed', { status: status ?? '?' })
    : t('modelConfig.connectionFailed');
}

function fail(message: string, latencyMs?: number, status?: number): ConnectionTestResult {
  change({ testStatus: { kind: 'fail', message, latencyMs, status } });
  return { ok: false, message };
}
