// Secrets of the shell and of apps, each under an owner and a key. Empty text counts as none.
import type { Failure } from './index.ts';
import { call } from './rows.ts';

export interface SecretCalls {
  'safe:encrypt-store': (ownerId: string, key: string, value: string) => { ok: true } | Failure;
  'safe:decrypt-load': (
    ownerId: string,
    key: string,
  ) => { ok: true; value: string | null } | Failure;
  'safe:delete': (ownerId: string, key: string) => { ok: true } | Failure;
}

declare module './index.ts' {
  interface Calls extends SecretCalls {}
}

export const secretsApi = {
  safeEncryptStore: call('safe:encrypt-store'),
  safeDecryptLoad: call('safe:decrypt-load'),
  safeDelete: call('safe:delete'),
};
