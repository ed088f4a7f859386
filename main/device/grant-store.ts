// What the user has allowed each app, per device or destination.
import { join } from 'node:path';
import { getUserDataDir } from '../core/paths.ts';
import { audit } from './audit-log.ts';
import { getSecureHmacKeySync } from './keys.ts';
import { SignedFile } from './signed-file.ts';

interface GrantRecord {
  version: 1;
  granted_at: string;
  appId: string;
  target: string;
  mode: 'session' | 'always';
  ttl_until?: string;
  device_snapshot?: Record<string, unknown>;
}

const isLive = ({ mode, ttl_until }: GrantRecord) =>
  mode !== 'always' || ttl_until === undefined || Date.parse(ttl_until) > Date.now();

class GrantStore {
  readonly #file: SignedFile<GrantRecord>;

  constructor(path: string, key: Buffer, onTampered: () => void) {
    this.#file = new SignedFile(path, key, onTampered);
    this.#file.remove((grant) => grant.mode === 'session' || !isLive(grant));
  }

  list(appId: string): GrantRecord[] {
    return this.#file.records.filter((grant) => grant.appId === appId && isLive(grant));
  }

  get(appId: string, target: string): GrantRecord | undefined {
    return this.list(appId).find((grant) => grant.target === target);
  }

  put(grant: Omit<GrantRecord, 'version' | 'granted_at'>): void {
    const others = this.#file.records.filter(
      ({ appId, target }) => appId !== grant.appId || target !== grant.target,
    );
    this.#file.write([...others, { version: 1, granted_at: new Date().toISOString(), ...grant }]);
  }

  /** Without a target, all of the app's grants. Tells whether there was one. */
  revoke(appId: string, target?: string): boolean {
    return this.#file.remove((one) => one.appId === appId && one.target === (target ?? one.target));
  }

  removeSessionGrants(appId: string): void {
    this.#file.remove((grant) => grant.appId === appId && grant.mode === 'session');
  }
}

let store: GrantStore | undefined;

export const findGrantStore = () => store;

/** Throws until the keys are loaded, so that a locked keychain never empties the file. */
export function getGrantStore(): GrantStore {
  const path = join(getUserDataDir(), 'device-grants.json');
  store ??= new GrantStore(path, getSecureHmacKeySync('grant-store'), () => {
    console.warn('[device-broker] grant_store_tampered — all grants cleared');
    audit({ category: 'tamper', action: 'grant_store_tampered', outcome: 'deny' });
  });
  return store;
}
