import { handle } from '../ipc/registry.ts';
import {
  deleteAppSecret,
  getSecretRoot,
  readAppSecret,
  writeAppSecret,
} from './app-secret-store.ts';

export function registerSecretIPC(): void {
  handle('safe:encrypt-store', (ownerId, key, value) => {
    // Anything else would be stored as "undefined" and read back as a key.
    if (typeof value !== 'string') throw new Error('INVALID_SECRET: a secret is a text');
    writeAppSecret(getSecretRoot(), String(ownerId), String(key), value);
    return { ok: true };
  });
  handle('safe:decrypt-load', (ownerId, key) => ({
    ok: true,
    value: readAppSecret(getSecretRoot(), String(ownerId), String(key)),
  }));
  handle('safe:delete', (ownerId, key) => {
    deleteAppSecret(getSecretRoot(), String(ownerId), String(key));
    return { ok: true };
  });
}
