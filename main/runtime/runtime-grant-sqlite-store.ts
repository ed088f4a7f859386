import { RuntimeDatabase } from './runtime-database.ts';

/** An app's standing right to a file, a folder or the model. */
export interface RuntimeGrant {
  grantId: string;
  appId: string;
  capability: 'fs:bookmark' | 'llm:inference';
  kind: 'file' | 'directory' | 'llm';
  access: 'read' | 'write' | 'readwrite';
  scopePath?: string;
  platform: string;
  tokenRef?: string;
  degraded: boolean;
  bookmarkStrict: boolean;
  createdAt: string;
  revokedAt?: string;
}

const schema = `CREATE TABLE IF NOT EXISTS runtime_grants (
  id TEXT PRIMARY KEY,
  app_id TEXT NOT NULL,
  capability TEXT NOT NULL,
  kind TEXT NOT NULL,
  access TEXT NOT NULL,
  scope_path TEXT,
  platform TEXT NOT NULL,
  token_ref TEXT,
  degraded INTEGER NOT NULL,
  bookmark_strict INTEGER NOT NULL,
  created_at TEXT NOT NULL,
  revoked_at TEXT
)`;

type Flag = 'degraded' | 'bookmarkStrict';
type GrantRow = Omit<RuntimeGrant, Flag> & Record<Flag, number>;

export class RuntimeGrantSqliteStore {
  readonly #database: RuntimeDatabase;

  constructor(userDataDir: string) {
    this.#database = new RuntimeDatabase(userDataDir, 'runtime-grants.sqlite', schema);
  }

  saveGrant(grant: RuntimeGrant): void {
    this.#database.upsert(
      'runtime_grants',
      {
        id: grant.grantId,
        app_id: grant.appId,
        capability: grant.capability,
        kind: grant.kind,
        access: grant.access,
        scope_path: grant.scopePath,
        platform: grant.platform,
        created_at: grant.createdAt,
      },
      {
        token_ref: grant.tokenRef,
        degraded: Number(grant.degraded),
        bookmark_strict: Number(grant.bookmarkStrict),
        revoked_at: grant.revokedAt,
      },
    );
  }

  loadAll(): RuntimeGrant[] {
    const rows = this.#database.all<GrantRow>(
      `SELECT id AS grantId, app_id AS appId, capability, kind, access, scope_path AS scopePath,
         platform, token_ref AS tokenRef, degraded, bookmark_strict AS bookmarkStrict,
         created_at AS createdAt, revoked_at AS revokedAt
       FROM runtime_grants ORDER BY created_at`,
    );
    return rows.map((row) => ({
      ...row,
      degraded: row.degraded === 1,
      bookmarkStrict: row.bookmarkStrict === 1,
    }));
  }

  close(): void {
    this.#database.close();
  }
}
