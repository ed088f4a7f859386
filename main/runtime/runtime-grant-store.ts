// Durable records of the files and folders that apps were given access to.
import { randomUUID } from 'node:crypto';
import type { RuntimeGrant, RuntimeGrantSqliteStore } from './runtime-grant-sqlite-store.ts';

type RuntimeGrantPersistence = Pick<RuntimeGrantSqliteStore, 'saveGrant' | 'loadAll'>;

type NewFileGrant = Pick<
  RuntimeGrant,
  'appId' | 'access' | 'tokenRef' | 'bookmarkStrict' | 'degraded'
> & { kind: 'file' | 'directory'; scopePath: string };

export class RuntimeGrants {
  readonly #grants: Map<string, RuntimeGrant>;
  readonly #store: RuntimeGrantPersistence;

  constructor(store: RuntimeGrantPersistence) {
    this.#store = store;
    this.#grants = new Map(store.loadAll().map((grant) => [grant.grantId, grant]));
  }

  createFileGrant(input: NewFileGrant): RuntimeGrant {
    return this.#save({
      ...input,
      grantId: randomUUID(),
      capability: 'fs:bookmark',
      platform: process.platform,
      createdAt: new Date().toISOString(),
    });
  }

  getRuntimeGrant(appId: string, grantId: string): RuntimeGrant | null {
    return this.listRuntimeGrants(appId).find((grant) => grant.grantId === grantId) ?? null;
  }

  listRuntimeGrants(appId: string): RuntimeGrant[] {
    return [...this.#grants.values()].filter((grant) => grant.appId === appId && !grant.revokedAt);
  }

  revokeRuntimeGrant(appId: string, grantId: string): boolean {
    const grant = this.getRuntimeGrant(appId, grantId);
    if (grant) this.#save({ ...grant, revokedAt: new Date().toISOString() });
    return grant !== null;
  }

  #save(grant: RuntimeGrant): RuntimeGrant {
    this.#grants.set(grant.grantId, grant);
    this.#store.saveGrant(grant);
    return grant;
  }
}
