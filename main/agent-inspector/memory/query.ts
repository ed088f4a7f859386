// Queries the memory database. Names enter a statement only from the table below; values are bound.
import { existsSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import { MAIN_CHAT_APP_ID } from '../../../contracts/engine/vocabulary.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { isRecord, ownValue } from '../../../contracts/records.ts';
import { getMemoryDbPath } from '../../engine-bridge/engine-folders.ts';
import { readDatabase } from '../read-only-database.ts';
import { clampLimit, failure, trimToBudget } from './replies.ts';

const DEFAULT_QUERY_LIMIT = 100;
const MAX_QUERY_LIMIT = 1000;
const RETRY_MAX = 3;
const RETRY_INTERVAL_MS = 50;
const MAIN_CHAT_APP_IDS = [MAIN_CHAT_APP_ID, 'chat', ''];
const maxFilterLengths = { app_id: 128, status: 64 };
const [sqliteBusy, sqliteLocked] = [5, 6];

const ORDER_BY_BY_TABLE: Readonly<Record<string, readonly string[]>> = {
  memory_agent_schema_version: [],
  l2_facts: ['observed_at', 'updated_at', 'ingest_date', 'event_date', 'document_date'],
  l3_topics: ['updated_at', 'interest_score'],
  l3_decisions: ['updated_at', 'made_at'],
  l3_learnings: ['updated_at', 'learned_at', 'last_validated_at'],
  l3_consult_threads: ['updated_at'],
  l3_constraints: ['updated_at'],
  l3_commitments: ['updated_at'],
  l3_object_links: ['created_at'],
  l3_memory_events: ['created_at'],
  l3_timeline: ['created_at', 'event_date'],
  l3_snapshot: ['created_at'],
  l3_profile: ['updated_at'],
  l3_profile_candidates: ['observed_at'],
  app_domain_seed_manifest: ['ingested_at'],
  l3_anchors: ['created_at'],
  corrections: ['created_at'],
};

/** Rejects only if the database stays locked. */
export async function handleMemoryQuerySql(table: unknown, opts: unknown) {
  const query = buildMemoryQuery(String(table), isRecord(opts) ? opts : {});
  if (!query.ok) return failure(query.error, 'INVALID_ARGS');
  const dbPath = getMemoryDbPath();
  if (!existsSync(dbPath)) return failure('memory-agent.db not found', 'NOT_FOUND');
  for (let retries = 0; ; retries++) {
    try {
      const all = readDatabase(dbPath, (db) => db.prepare(query.sql).all(...query.params));
      const { items: rows, truncated, bytes } = trimToBudget(all);
      return { ok: true as const, rows, truncated, bytes, dbPath };
    } catch (error) {
      if (!isLocked(error)) {
        return failure(messageOf(error) || 'memory-agent query failed', 'DB_ERROR');
      }
      if (retries === RETRY_MAX) throw error;
      await sleep(RETRY_INTERVAL_MS);
    }
  }
}

function buildMemoryQuery(table: string, opts: Record<string, unknown>) {
  const { where, orderBy, direction, limit } = opts;
  const orderColumns = ownValue(ORDER_BY_BY_TABLE, table);
  if (!orderColumns) return failure(`Table "${table}" is not exposed by the memory inspector`);
  let sql = `SELECT * FROM ${table}`;
  const params: (string | number)[] = [];

  for (const [column, maxLength] of Object.entries(maxFilterLengths)) {
    const value = isRecord(where) && where[column];
    if (typeof value !== 'string') continue;
    if (value.length > maxLength) {
      return failure(`where.${column} too long (max ${maxLength} chars)`);
    }
    const values = column === 'app_id' && value === MAIN_CHAT_APP_ID ? MAIN_CHAT_APP_IDS : [value];
    sql += ` ${params.length > 0 ? 'AND' : 'WHERE'} ${column} IN (${values.map(() => '?').join()})`;
    params.push(...values);
  }

  if (typeof orderBy === 'string') {
    if (!/^[A-Za-z_]\w*$/.test(orderBy)) return failure('orderBy must be a simple SQL identifier');
    if (!orderColumns.includes(orderBy)) {
      return failure(`orderBy "${orderBy}" is not allowed for table "${table}"`);
    }
    sql += ` ORDER BY ${orderBy} ${direction === 'ASC' ? 'ASC' : 'DESC'}`;
  }

  params.push(clampLimit(limit, MAX_QUERY_LIMIT) ?? DEFAULT_QUERY_LIMIT);
  return { ok: true as const, sql: `${sql} LIMIT ?`, params };
}

/** The low byte of an extended result code is its primary code. */
const isLocked = (error: unknown) =>
  isRecord(error) && [sqliteBusy, sqliteLocked].includes(Number(error.errcode) & 0xff);
