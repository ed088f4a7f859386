import { secretActions, storageActions } from '../../../contracts/app-bridge/actions/data.ts';
import { BridgeError } from '../../../contracts/app-bridge/errors.ts';
import {
  getAppValue,
  listAppEntries,
  MAX_APP_STORAGE_CHARS,
  removeAppValue,
  setAppValue,
  type WriteOutcome,
} from '../../host-services/app-storage.ts';
import {
  deleteAppSecret,
  getSecretRoot,
  readAppSecret,
  writeAppSecret,
} from '../../secrets/app-secret-store.ts';
import { defineFamily, type Handlers } from '../family.ts';

type Storage = Handlers<typeof storageActions>;

const get: Storage['storage.get'] = async ({ key }, { appId }) => ({
  ok: true,
  value: await getAppValue(appId, key),
});

const set: Storage['storage.set'] = async ({ key, value }, { appId }) =>
  replyTo(await setAppValue(appId, key, value), appId);

const remove: Storage['storage.remove'] = async ({ key }, { appId }) =>
  replyTo(await removeAppValue(appId, key), appId);

function replyTo(outcome: WriteOutcome, appId: string): { ok: true } {
  if (outcome === 'saved') return { ok: true };
  throw outcome === 'disk-full'
    ? new BridgeError('DISK_FULL', 'The disk is full, so the change was not saved')
    : new BridgeError(
        'QUOTA_EXCEEDED',
        `The key-value storage of ${appId} is full: it holds ${MAX_APP_STORAGE_CHARS} characters. Remove values, or use the database or files`,
      );
}

const list: Storage['storage.list'] = async ({ prefix }, { appId }) => {
  const entries = await listAppEntries(appId, { keyPrefix: prefix ?? '', maxChars: 0 });
  return { ok: true, keys: entries.map(({ key }) => key).sort() };
};

export const storageFamily = defineFamily(storageActions, {
  'storage.get': get,
  'storage.set': set,
  'storage.remove': remove,
  'storage.list': list,
  'host.storage.get': get,
  'host.storage.set': set,
  'host.storage.remove': remove,
  'host.storage.list': list,
  'db.get': get,
  'db.set': set,
  'db.remove': remove,
  'db.list': list,
});

/** The shell's own secrets, such as API keys, have owners without a dot: no app may pose as one. */
const secretOwnerOf = (appId: string) => (/\w\.\w/.test(appId) ? appId : `app@${appId}`);

export const secretFamily = defineFamily(secretActions, {
  'auth.getSecret': ({ key }, { appId }) => ({
    ok: true,
    value: readAppSecret(getSecretRoot(), secretOwnerOf(appId), key),
  }),
  'auth.setSecret': ({ key, value }, { appId }) => {
    if (value === null) deleteAppSecret(getSecretRoot(), secretOwnerOf(appId), key);
    else writeAppSecret(getSecretRoot(), secretOwnerOf(appId), key, value);
    return { ok: true };
  },
});
