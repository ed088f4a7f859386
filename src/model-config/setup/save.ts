// Saves the form as the live route: tests it, writes it, and rolls back if any write fails.
import { messageOf } from '../../../contracts/message-of.ts';
import { t } from '../../store/translate.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import type { LiveRouteValues } from '../live-config.ts';
import { findLiveConfigId, forgetRefusedKey } from '../live-saved-config.ts';
import { makeRouteLive } from '../make-route-live.ts';
import { sanitizeFailureDetail } from '../redaction.ts';
import { deriveSdkBaseUrl, hostOf, protocolToKivoagentProvider } from '../route-helpers.ts';
import { savedConfigsSettled } from '../saved-configs.ts';
import { change, getForm } from './change.ts';
import { findProtocol } from './connection-form.ts';
import { prepareSetup, type ReadySetup, testSetup } from './connection-test.ts';
import { findListedModel } from './official-form.ts';
import { forgetForm, isSetupOpen } from './restore.ts';
import { cancelTypingPause } from './typing-pause.ts';

interface SaveOptions {
  /** The form is shown in the settings, not during onboarding. */
  embedded: boolean;
  /** Skips the connection test; only honoured after a failed test. */
  isForced?: boolean;
}

export async function handleSave({ embedded, isForced }: SaveOptions): Promise<void> {
  const { saving, forceSaveAllowed } = getForm();
  if (saving) return;
  cancelTypingPause();
  change({ saving: true, saveStatus: 'idle', saveError: null });
  const isSaved = await saveForm(isForced === true && forceSaveAllowed);
  change({ saving: false });
  // If the user left the screen in the meantime, don't navigate.
  if (!isSetupOpen()) return forgetForm();
  if (!isSaved) return;
  change({ saveStatus: 'success', forceSaveAllowed: false });
  showMainChat(embedded);
  await savedConfigsSettled();
  change({ savedConfigsVersion: getForm().savedConfigsVersion + 1 });
}

/** Returns whether the route was saved; on failure the form holds the error. */
async function saveForm(skipsTest: boolean): Promise<boolean> {
  try {
    if (!skipsTest) await Promise.all([findProtocol(), findListedModel()]);
    const ready = await prepareSetup();
    if ('message' in ready) {
      refuse(ready.message);
      return false;
    }
    if (!skipsTest && !(await testSetup(ready)).ok) {
      change({ saveStatus: 'error', forceSaveAllowed: true });
      return false;
    }
    const earlierId = getForm().previewedConfigId ?? (await findLiveConfigId());
    await makeRouteLive(liveRouteOf(ready), ready.enteredKey);
    await forgetRefusedKey(earlierId);
    change({
      storedKeyHost: hostOf(ready.target.baseUrl),
      isConnectionEdited: false,
      previewedConfigId: undefined,
    });
    return true;
  } catch (error) {
    refuse(`${t('modelConfig.saveFailed')} (${sanitizeFailureDetail(messageOf(error))})`);
    return false;
  }
}

/** Leaves onboarding without saving. */
export const handleSkip = (): void => useUIStore.getState().setOnboardingPhase('working');

const refuse = (saveError: string) =>
  change({ saveStatus: 'error', saveError, forceSaveAllowed: false });

export function showMainChat(embedded: boolean): void {
  const { selectKivo, setOnboardingPhase } = useUIStore.getState();
  selectKivo(null);
  if (!embedded) setOnboardingPhase('working');
}

/** Built from the tested values, because the form may have changed since. */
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
