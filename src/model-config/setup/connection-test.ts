// One real question to the model, at the endpoint and with the key that a save would store.
import {
  balanceReason,
  networkReasons,
  type ProbeCheckResult,
} from '../../../contracts/ipc/model-route.ts';
import { getT } from '../../store/ui/ui-store.ts';
import { getOnboardingProviders } from '../catalog-store.ts';
import { probeEndpoint } from '../provider-clients.ts';
import { hostOf } from '../route-helpers.ts';
import { readLiveApiKey } from '../route-keys.ts';
import { change, claimKey, getForm } from './change.ts';
import type { SetupMode } from './form.ts';
import { type SetupTarget, setupTargetOf } from './targets.ts';

const testTimeoutMs = 8000;
const slowMs = 2000;

export type ConnectionTestResult = { ok: true; latencyMs: number } | { ok: false; message: string };

/** What a test and a save need, or the reason why neither makes sense yet. */
export type ReadySetup =
  | {
      target: SetupTarget;
      configMode: SetupMode;
      /** The provider's, or the one of typed addresses. */
      label: string;
      model: string;
      /** Goes into the secrets; empty when the stored one stays. */
      enteredKey: string;
      apiKey: string;
    }
  | { message: string };

export async function prepareSetup(): Promise<ReadySetup> {
  const form = getForm();
  const target = setupTargetOf(form, getOnboardingProviders());
  const texts = getT();
  const isConnection = form.configMode === 'connection';
  if (!target && !isConnection) return { message: texts.noProviderSelected };
  const host = hostOf(target?.baseUrl);
  const enteredKey = claimKey(host);
  // The stored key serves only the host that it was stored for.
  const apiKey = enteredKey || (host && host === form.storedKeyHost ? await readLiveApiKey() : '');
  if (!target || !apiKey) {
    return { message: isConnection ? texts.fillAddressAndKey : texts.fillApiKey };
  }
  const names = isConnection
    ? { label: texts.connectionLabel, model: form.customModel }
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
  const texts = getT();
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
      const message = `${isSlow ? texts.connectedSlowly : texts.connected} (${latencyMs}ms)`;
      change({ testStatus: { kind: isSlow ? 'slow' : 'ok', message, latencyMs } });
      return { ok: true, latencyMs };
    }
    change({ authFailed: result.status === 401 });
    return fail(reasonOf(result), latencyMs, statusOf(result));
  } catch (error) {
    return fail((error instanceof Error && error.message) || texts.connectionFailed);
  }
}

/** As if there were always one: providers tell of money in several ways, and slow ones say nothing. */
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
} as const;

/** The main process knows no language. What a provider says stays as it is. */
function localizeReason(reason: string): string {
  const texts = getT();
  if (Object.hasOwn(networkTexts, reason))
    return texts[networkTexts[reason as keyof typeof networkTexts]];
  return reason.replace(/^timeout after (\d+)ms$/, (_, ms) => texts.timedOut.replace('%s', ms));
}

function reasonOf({ error, endpointReachable, status }: ProbeCheckResult): string {
  const { chatFailed, connectionFailed } = getT();
  if (error) return localizeReason(error);
  return endpointReachable ? chatFailed.replace('%s', String(status ?? '?')) : connectionFailed;
}

function fail(message: string, latencyMs?: number, status?: number): ConnectionTestResult {
  change({ testStatus: { kind: 'fail', message, latencyMs, status } });
  return { ok: false, message };
}
