// Makes the form's route the live one: tested first, written as a whole, and undone when a part of
// it can't be written.
import { messageOf } from '../../../contracts/message-of.ts';
import { bumpConfigVersion, setConfigured, useKivoAgentBridge } from '../../bridge/bridge-store.ts';
import { startEngine } from '../../bridge/engine-start.ts';
import { getT, useUIStore } from '../../store/ui/ui-store.ts';
import {
  engineRouteOfLive,
  getKivoAgentRuntimeApi,
  type KivoAgentRuntimeApi,
  type LiveRouteValues,
  restoreLiveConfigBestEffort,
  snapshotLiveConfig,
  writeLiveApiKey,
  writeLiveRoute,
} from '../live-config.ts';
import { sanitizeFailureDetail } from '../redaction.ts';
import { deriveSdkBaseUrl, hostOf, protocolToKivoagentProvider } from '../route-helpers.ts';
import { withLiveRoute } from '../route-keys.ts';
import { savedConfigsSettled } from '../saved-configs.ts';
import { change, getForm } from './change.ts';
import { findProtocol } from './connection-form.ts';
import { prepareSetup, type ReadySetup, testSetup } from './connection-test.ts';
import { forgetForm, isSetupOpen } from './restore.ts';
import { cancelTypingPause } from './typing-pause.ts';

export interface SaveOptions {
  /** In the settings view. */
  embedded: boolean;
  /** Save anyway, which a failed test allows. Everybody else means another try. */
  isForced?: boolean;
}

export async function handleSave({ embedded, isForced }: SaveOptions): Promise<void> {
  const { saving, forceSaveAllowed } = getForm();
  if (saving) return;
  cancelTypingPause();
  change({ saving: true, saveStatus: 'idle', saveError: null });
  const isSaved = await saveForm(isForced === true && forceSaveAllowed);
  change({ saving: false });
  // Whoever left the screen meanwhile stays where they went.
  if (!isSetupOpen()) return forgetForm();
  if (!isSaved) return;
  change({ saveStatus: 'success', forceSaveAllowed: false });
  showMainChat(embedded);
  await savedConfigsSettled();
  change({ savedConfigsVersion: getForm().savedConfigsVersion + 1 });
}

/** Whether the route is the live one now; otherwise the form says why not. */
async function saveForm(skipsTest: boolean): Promise<boolean> {
  try {
    if (!skipsTest) await findProtocol();
    const ready = await prepareSetup();
    if ('message' in ready) {
      refuse(ready.message);
      return false;
    }
    if (!skipsTest && !(await testSetup(ready)).ok) {
      change({ saveStatus: 'error', forceSaveAllowed: true });
      return false;
    }
    await makeLive(ready);
    return true;
  } catch (error) {
    refuse(`${getT().saveFailed} (${sanitizeFailureDetail(messageOf(error))})`);
    return false;
  }
}

/** Leaves the full page without saving. */
export const handleSkip = (): void => useUIStore.getState().setOnboardingPhase('working');

const refuse = (saveError: string) =>
  change({ saveStatus: 'error', saveError, forceSaveAllowed: false });

function showMainChat(embedded: boolean): void {
  const { selectKivo, setOnboardingPhase } = useUIStore.getState();
  selectKivo(null);
  if (!embedded) setOnboardingPhase('working');
}

async function makeLive(ready: Exclude<ReadySetup, { message: string }>): Promise<void> {
  const { target, enteredKey } = ready;
  const api = getKivoAgentRuntimeApi();
  const route = liveRouteOf(ready);
  const snapshot = await snapshotLiveConfig(api, useKivoAgentBridge.getState().configured);
  try {
    await withLiveRoute('exclusive', async () => {
      writeLiveRoute(route);
      // A stored key that the field doesn't show stays.
      if (enteredKey) await writeLiveApiKey(api, enteredKey);
    });
  } catch (error) {
    await restoreLiveConfigBestEffort(snapshot, api);
    throw error;
  }
  change({ storedKeyHost: hostOf(target.baseUrl) });
  // An answer in the making ends on its old model; the next one restarts the engine.
  const isAnswering = useKivoAgentBridge.getState().sending;
  if (!isAnswering) await handToEngine(route, enteredKey, api);
  bumpConfigVersion();
  setConfigured(true);
  if (isAnswering) return;
  // A start that fails shows in the engine's status; the route is saved all the same.
  await startEngine().catch(() => false);
}

async function handToEngine(
  route: LiveRouteValues,
  apiKey: string,
  api: KivoAgentRuntimeApi | undefined,
): Promise<void> {
  const patch = { ...engineRouteOfLive(route), ...(apiKey && { apiKey }) };
  // Before the first start there is no engine to tell.
  await api?.kivoagentSetConfig?.(patch).catch(() => {});
}

/** As it was tested: the form may show another one by now. */
function liveRouteOf(ready: Exclude<ReadySetup, { message: string }>): LiveRouteValues {
  const { target, configMode, label, model } = ready;
  const { protocol, baseUrl, endpointPath } = target;
  return {
    'kivoagent-provider-label': label,
    'kivoagent-config-mode': configMode,
    'kivoagent-connection-mode': configMode === 'connection' ? 'proxy' : 'direct',
    'kivoagent-provider': protocolToKivoagentProvider(protocol),
    'kivoagent-model': model,
    'kivoagent-base-url': deriveSdkBaseUrl(baseUrl, protocol, endpointPath),
    'kivoagent-protocol': protocol,
    'kivoagent-endpoint-path': endpointPath,
  };
}
