import { messageOf } from '../../../contracts/message-of.ts';
import { t } from '../../store/translate.ts';
import { deleteLiveConfig } from '../live-saved-config.ts';
import { sanitizeFailureDetail } from '../redaction.ts';
import { change, getForm, untested } from './change.ts';

export { deleteSavedConfig as handleDeleteSavedConfig } from '../saved-configs.ts';

/** Deletes the saved config that is in use, and clears its key from the form. */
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
    change({ saveStatus: 'error', saveError: `${t('setup.deleteFailed')} (${reason})` });
  }
  change({ savedConfigsVersion: getForm().savedConfigsVersion + 1 });
}
