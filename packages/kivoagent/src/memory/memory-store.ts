// The agent's long-term memory. The desktop's inspectors read the same database.
import { createHash, randomUUID } from 'node:crypto';
import type { DatabaseSync } from 'node:sqlite';
import { openEngineDatabase } from '../files/database.ts';
import type { DomainSeedReply, MemoryEntry, MemorySearchOptions } from '../interface.ts';
import { rank } from './ranking.ts';

/** Each table with its additional columns, mostly timestamps. */
const tables = {
  l2_facts: ['observed_at', 'updated_at', 'ingest_date', 'event_date', 'document_date'],
  l3_topics: ['updated_at', 'interest_score'],
  l3_decisions: ['updated_at', 'made_at'],
  l3_learnings: ['updated_at', 'learned_at', 'last_validated_at'],
  l3_consult_threads: ['updated_at'],
  l3_constraints: ['updated_at'],
  l3_commitments: ['updated_at'],
  l3_object_links: [],
  l3_memory_events: [],
  l3_timeline: ['event_date'],
  l3_snapshot: [],
  l3_profile: ['updated_at'],
  l3_profile_candidates: ['observed_at'],
  l3_anchors: [],
  corrections: [],
} as const;
type Table = keyof typeof tables;

const idOf = (table: Table) => (table === 'l2_facts' ? 'fact_id' : 'id');
const textOf = (table: Table) =>
  table === 'l3_learnings' ? 'statement' : table === 'l3_anchors' ? 'evidence' : 'summary';

const schema = [
  ...(Object.keys(tables) as Table[]).map((table) => {
    const own = tables[table].map((column) => `${column} TEXT, `).join('');
    return `CREATE TABLE IF NOT EXISTS ${table} (${idOf(table)} TEXT PRIMARY KEY, app_id TEXT NOT NULL,
      status TEXT NOT NULL DEFAULT 'active', title TEXT, ${textOf(table)} TEXT NOT NULL, ${own}
      session_id TEXT, carrier TEXT, source TEXT NOT NULL, actor TEXT NOT NULL, tags TEXT NOT NULL DEFAULT '[]',
      created_at TEXT NOT NULL);`;
  }),
  `CREATE TABLE IF NOT EXISTS app_domain_seed_manifest (app_id TEXT PRIMARY KEY,
     status TEXT NOT NULL DEFAULT 'active', content_hash TEXT NOT NULL, topics INTEGER NOT NULL,
     ingested_at TEXT NOT NULL);`,
  'CREATE TABLE IF NOT EXISTS memory_agent_schema_version (version INTEGER NOT NULL);',
  `INSERT INTO memory_agent_schema_version SELECT 1
     WHERE NOT EXISTS (SELECT 1 FROM memory_agent_schema_version);`,
].join('\n');

/** The table for each kind of memory that the agent can save. */
export const memoryKinds = {
  fact: 'l2_facts',
  about_user: 'l3_profile',
  decision: 'l3_decisions',
  learning: 'l3_learnings',
  correction: 'corrections',
} as const satisfies Record<string, Table>;
export type MemoryKind = keyof typeof memoryKinds;

/** What conversations leave behind. */
const conversationTables = [...Object.values(memoryKinds), 'l3_timeline'] as const;

/** Both are lists in JSON: the ids of the entries and those of their apps. */
const isOneOf = (table: Table) =>
  `${idOf(table)} IN (SELECT value FROM json_each(?)) AND app_id IN (SELECT value FROM json_each(?))`;

/** A search reads at most this many of each table's newest rows. */
const searchedRows = 2_000;

type MemoryFilter = MemorySearchOptions & { appIds?: string[] };

export class MemoryStore {
  readonly #database: DatabaseSync;

  constructor(path: string) {
    // What is deleted is overwritten, too.
    this.#database = openEngineDatabase(path, `PRAGMA secure_delete = ON; ${schema}`);
  }

  save(entry: {
    kind: MemoryKind;
    text: string;
    appId: string;
    sessionId?: string;
    tags?: string[];
  }): void {
    this.#insert(memoryKinds[entry.kind], {
      appId: entry.appId,
      text: entry.text,
      ...(entry.sessionId && { sessionId: entry.sessionId }),
      carrier: 'conversation',
      actor: 'ai',
      tags: entry.tags ?? [],
    });
  }

  /** Adds what the user has asked for to the timeline. */
  noteRequest(appId: string, sessionId: string, text: string): void {
    const entry = { appId, text, sessionId, carrier: 'run', actor: 'user', tags: [] };
    this.#insert('l3_timeline', entry);
  }

  /** The entries with these ids, as far as they belong to one of the apps. */
  read(ids: readonly string[], appIds: readonly string[]): { text: string }[] {
    return conversationTables.flatMap(
      (table) =>
        this.#database
          .prepare(`SELECT ${textOf(table)} AS text FROM ${table} WHERE ${isOneOf(table)}`)
          .all(JSON.stringify(ids), JSON.stringify(appIds)) as { text: string }[],
    );
  }

  forget(ids: readonly string[], appIds: readonly string[]): void {
    for (const table of conversationTables) {
      this.#database
        .prepare(`DELETE FROM ${table} WHERE ${isOneOf(table)}`)
        .run(JSON.stringify(ids), JSON.stringify(appIds));
    }
    this.#emptyLog();
  }

  /** Removes what was saved from a conversation, and what the user has asked for in it. */
  forgetConversation(appId: string, sessionId: string, title: string): void {
    for (const table of conversationTables) {
      this.#database
        .prepare(`DELETE FROM ${table} WHERE app_id = ? AND session_id = ?`)
        .run(appId, sessionId);
    }
    // Older entries hold only its title, and name no conversation.
    this.#database
      .prepare('DELETE FROM l3_timeline WHERE app_id = ? AND session_id IS NULL AND summary = ?')
      .run(appId, title);
    this.#emptyLog();
  }

  /** The write-ahead log would keep the deleted text until it is full. */
  #emptyLog() {
    this.#database.exec('PRAGMA wal_checkpoint(TRUNCATE)');
  }

  search(query: string, options: MemoryFilter = {}): MemoryEntry[] {
    return rank(query, this.#find(options), options);
  }

  latest(options: MemoryFilter & { limit: number }): Omit<MemoryEntry, 'score'>[] {
    const byAge = this.#find(options).toSorted((a, b) => b.createdAt.localeCompare(a.createdAt));
    return byAge.slice(0, options.limit);
  }

  #find(options: MemoryFilter): Omit<MemoryEntry, 'score'>[] {
    const { appIds, tags, source, actorWhitelist } = options;
    // Before the limit applies: what other apps remember must not push anything out.
    const ofApps = appIds ? `WHERE app_id IN (${appIds.map(() => '?').join()})` : '';
    const found = conversationTables.flatMap((table) => {
      const rows = this.#database
        .prepare(
          `SELECT ${idOf(table)} AS id, ${textOf(table)} AS text, app_id AS appId, status, tags, source,
             actor, created_at AS createdAt FROM ${table} ${ofApps} ORDER BY created_at DESC LIMIT ?`,
        )
        .all(...(appIds ?? []), searchedRows) as unknown as (Omit<MemoryEntry, 'tags'> & {
        tags: string;
        status: string;
      })[];
      return rows
        .filter((row) => options.includeInvalid || row.status === 'active')
        .map(({ status, tags, ...row }) => ({ ...row, tags: JSON.parse(tags) as string[] }));
    });
    return found.filter(
      (entry) =>
        (!tags?.length || tags.some((tag) => entry.tags.includes(tag))) &&
        (!source || entry.source === source) &&
        (!actorWhitelist || actorWhitelist.includes(entry.actor)),
    );
  }

  /** Imports an app's domain knowledge, unless it is unchanged since the last import. */
  ingestSeed({
    appId,
    inline,
    force = false,
  }: {
    appId: string;
    inline: string;
    force?: boolean;
  }): DomainSeedReply {
    const topics = topicsOf(inline);
    if (topics.length === 0) {
      return { ok: false, kind: 'rejected', reason: 'empty', error: 'The seed holds no topic.' };
    }
    const hash = createHash('sha256').update(inline).digest('hex');
    const known = this.#database
      .prepare('SELECT content_hash, topics FROM app_domain_seed_manifest WHERE app_id = ?')
      .get(appId);
    if (!force && known?.content_hash === hash) {
      return { ok: true, kind: 'unchanged', topicsIngested: Number(known.topics) };
    }

    this.#database.exec('BEGIN IMMEDIATE');
    try {
      this.#database
        .prepare(`DELETE FROM l2_facts WHERE app_id = ? AND carrier = 'domain_seed'`)
        .run(appId);
      for (const text of topics) {
        const entry = { appId, text, carrier: 'domain_seed', actor: 'curator', tags: [] };
        this.#insert('l2_facts', entry);
      }
      this.#database
        .prepare('INSERT OR REPLACE INTO app_domain_seed_manifest VALUES (?, ?, ?, ?, ?)')
        .run(appId, 'active', hash, topics.length, new Date().toISOString());
      this.#database.exec('COMMIT');
    } catch (error) {
      this.#database.exec('ROLLBACK');
      throw error;
    }
    return { ok: true, kind: 'ingested', topicsIngested: topics.length };
  }

  close(): void {
    this.#database.close();
  }

  #insert(
    table: Table,
    entry: {
      appId: string;
      text: string;
      sessionId?: string;
      carrier: string;
      actor: string;
      tags: string[];
    },
  ) {
    const now = new Date().toISOString();
    const times = tables[table].filter((column) => column !== 'interest_score');
    const columns = [
      ...[idOf(table), 'app_id', textOf(table), 'session_id'],
      ...['carrier', 'source', 'actor', 'tags', 'created_at'],
      ...times,
    ];
    const values = [
      ...[randomUUID(), entry.appId, entry.text, entry.sessionId ?? null],
      ...[entry.carrier, entry.carrier, entry.actor],
      ...[JSON.stringify(entry.tags), now],
      ...times.map(() => now),
    ];
    const places = columns.map(() => '?').join(', ');
    this.#database
      .prepare(`INSERT INTO ${table} (${columns.join(', ')}) VALUES (${places})`)
      .run(...values);
  }
}

/** The entries of a JSON list or record, else the paragraphs of a text. */
function topicsOf(inline: string): string[] {
  let value: unknown;
  try {
    value = JSON.parse(inline);
  } catch {
    value = inline.split(/\n\s*\n/);
  }
  const entries = Array.isArray(value)
    ? value
    : typeof value === 'object' && value
      ? Object.entries(value).map(([name, meaning]) => `${name}: ${textFrom(meaning)}`)
      : [value];
  return entries.map((entry) => textFrom(entry).trim()).filter(Boolean);
}

const textFrom = (value: unknown) => (typeof value === 'string' ? value : JSON.stringify(value));
