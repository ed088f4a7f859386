import { messageOf } from '../../../contracts/message-of.ts';
import { getT } from '../../store/ui/ui-store.ts';
import { deleteLiveConfig } from '../live-saved-config.ts';
import { sanitizeFailureDetail } from '../redaction.ts';
import { change, getForm, untested } from './change.ts';

export { deleteSavedConfig as handleDeleteSavedConfig } from '../saved-configs.ts';

/** For the saved route in use; its key leaves the form as well. */
export async function handleDeleteLiveConfig(id: string): Promise<void> {
  try {
    await deleteLiveConfig(id);
    change({
      ...untested,
      apiKey: '',
      keyHost: undefined,
      knownKeys: {},
      storedKeyHost: undefined,
    });
  } catch (error) {
    const reason = sanitizeFailureDetail(messageOf(error));
    change({ saveStatus: 'error', saveError: `${getT().deleteFailed} (${reason})` });
  }
  change({ savedConfigsVersion: getForm().savedConfigsVersion + 1 });
}
