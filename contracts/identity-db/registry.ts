// `dna.db`, present in every installed app: the app's identity and the tools it exports to agents.
import { messageOf } from '../message-of.ts';
import { type DnaAdapter, type DnaHandle, type DnaRow, getDnaAdapter } from './adapter.ts';
import { type ToolSchemaIssue, validateToolInputSchema } from './tool-schema.ts';

interface DnaIdentity {
  id: string;
  version: string;
  lineage: string;
  name: string;
  description: string;
  runtime: string;
  runtime_version: string;
  created_at: string;
}

/** One tool of the app; its schema is JSON text. */
interface DnaCapabilityRow {
  tool_name: string;
  description: string;
  input_schema: string;
  version: string;
  added_at: string;
}

interface DnaRegistryDelta {
  added: DnaCapabilityRow[];
  removed: string[];
  /** Matched by `tool_name`. */
  updated: DnaCapabilityRow[];
}

interface DnaRegistrySnapshot {
  identity: DnaIdentity;
  capabilities: DnaCapabilityRow[];
  registry_meta: { registry_rev: number; schema_version: number };
}

type DnaErrorDetail =
  | { code: 'E_DUPLICATE_TOOL'; tool_name: string }
  | { code: 'E_SCHEMA_VIOLATION'; field: string }
  | { code: 'E_IO'; reason: string }
  | { code: 'E_DB_NOT_FOUND' | 'E_DB_CORRUPT' | 'E_DB_LOCKED' }
  | { code: 'E_SCHEMA_MISMATCH'; expected: number; actual: number };
type DnaError = DnaErrorDetail & { retryable: boolean };
type DnaResult<T = unknown> = ({ ok: true } & T) | { ok: false; error: DnaError };

const schemaVersion = 1;
const identityColumns = [
  'id',
  'version',
  'lineage',
  'name',
  'description',
  'runtime',
  'runtime_version',
  'created_at',
] as const;
const toolColumns = ['tool_name', 'description', 'input_schema', 'version', 'added_at'] as const;

// Both adapters run these, so they are limited to the SQL that the in-memory adapter supports.
const createTables = [
  `CREATE TABLE identity (${identityColumns.join(' TEXT, ')} TEXT)`,
  `CREATE TABLE capabilities (tool_name TEXT PRIMARY KEY, ${toolColumns.slice(1).join(' TEXT, ')} TEXT)`,
  'CREATE TABLE registry_meta (registry_rev INTEGER, schema_version INTEGER)',
];
const insertIdentity = insertInto('identity', identityColumns);
const insertTool = insertInto('capabilities', toolColumns);
const updateTool =
  'UPDATE capabilities SET description = ?, input_schema = ?, version = ?, added_at = ? WHERE tool_name = ?';

/** Creates the database atomically. */
export function writeDnaRegistry(
  path: string,
  identity: DnaIdentity,
  tools: readonly DnaCapabilityRow[],
): DnaResult {
  const adapter = getDnaAdapter();
  if (!adapter) return refuse({ code: 'E_IO', reason: 'no_adapter' });
  const problem = findToolError(tools, 'capabilities');
  if (problem) return refuse(problem);
  // An existing file is never overwritten, nor removed after a failure.
  if (adapter.exists(path)) return refuse({ code: 'E_IO', reason: 'db_exists' });
  try {
    return inTransaction(adapter, path, 'IMMEDIATE', (database) => {
      for (const statement of createTables) database.exec(statement);
      database.exec(insertIdentity, valuesOf(identity, identityColumns));
      for (const tool of tools) database.exec(insertTool, valuesOf(tool, toolColumns));
      database.exec(insertInto('registry_meta', ['registry_rev', 'schema_version']), [
        1,
        schemaVersion,
      ]);
      return { ok: true };
    });
  } catch (error) {
    quietly(() => adapter.remove(path));
    return refuse(describeFailure(adapter, error));
  }
}

/** Adds, removes and updates tools in one transaction and increments the revision. */
export function applyDnaRegistryDelta(
  path: string,
  { added, removed, updated }: DnaRegistryDelta,
): DnaResult<{ new_registry_rev: number }> {
  const adapter = getDnaAdapter();
  if (!adapter) return refuse({ code: 'E_IO', reason: 'no_adapter' });
  if (!adapter.exists(path)) return refuse({ code: 'E_IO', reason: 'db_not_found' });
  const problem = findToolError(added, 'added') ?? findSchemaError(updated, 'updated');
  if (problem) return refuse(problem);
  try {
    return inTransaction(adapter, path, 'IMMEDIATE', (database) => {
      const known = new Set(
        database.all('SELECT tool_name FROM capabilities').map((row) => row.tool_name),
      );
      for (const tool of added) {
        if (known.has(tool.tool_name)) throw new DuplicateToolError(tool.tool_name);
        database.exec(insertTool, valuesOf(tool, toolColumns));
      }
      for (const name of removed) {
        database.exec('DELETE FROM capabilities WHERE tool_name = ?', [name]);
      }
      for (const tool of updated) {
        database.exec(updateTool, [...valuesOf(tool, toolColumns.slice(1)), tool.tool_name]);
      }
      database.exec('UPDATE registry_meta SET registry_rev = registry_rev + 1');
      const meta = database.get('SELECT * FROM registry_meta');
      return { ok: true, new_registry_rev: Number(meta?.registry_rev ?? 0) };
    });
  } catch (error) {
    return refuse(describeFailure(adapter, error));
  }
}

export function readDnaRegistry(path: string): DnaResult<DnaRegistrySnapshot> {
  const adapter = getDnaAdapter();
  if (!adapter?.exists(path)) return refuse({ code: 'E_DB_NOT_FOUND' });
  try {
    return inTransaction(adapter, path, 'DEFERRED', (database) => {
      const identity = database.get('SELECT * FROM identity');
      const meta = database.get('SELECT * FROM registry_meta');
      if (!identity || !meta) return refuse({ code: 'E_DB_CORRUPT' });
      const actual = Number(meta.schema_version);
      if (actual !== schemaVersion) {
        return refuse({ code: 'E_SCHEMA_MISMATCH', expected: schemaVersion, actual });
      }
      const tools = database.all('SELECT * FROM capabilities ORDER BY tool_name ASC');
      return {
        ok: true,
        identity: textsOf(identity, identityColumns),
        capabilities: tools.map((row) => textsOf(row, toolColumns)),
        registry_meta: { registry_rev: Number(meta.registry_rev), schema_version: actual },
      };
    });
  } catch {
    return refuse({ code: 'E_DB_CORRUPT' });
  }
}

class DuplicateToolError extends Error {
  readonly toolName: string;

  constructor(toolName: string) {
    super(`the tool ${toolName} exists`);
    this.toolName = toolName;
  }
}

function findToolError(
  tools: readonly DnaCapabilityRow[],
  section: string,
): DnaErrorDetail | undefined {
  const seen = new Set<string>();
  for (const tool of tools) {
    if (seen.has(tool.tool_name)) return { code: 'E_DUPLICATE_TOOL', tool_name: tool.tool_name };
    seen.add(tool.tool_name);
    const problem = findSchemaError([tool], section);
    if (problem) return problem;
  }
  return undefined;
}

function findSchemaError(
  tools: readonly DnaCapabilityRow[],
  section: string,
): DnaErrorDetail | undefined {
  const invalid = tools.find(({ input_schema }) => !isToolSchema(input_schema));
  return (
    invalid && {
      code: 'E_SCHEMA_VIOLATION',
      field: `${section}.${invalid.tool_name}.input_schema`,
    }
  );
}

function isToolSchema(text: string): boolean {
  const issues: ToolSchemaIssue[] = [];
  try {
    validateToolInputSchema(JSON.parse(text), '', issues);
  } catch {
    return false;
  }
  return issues.length === 0;
}

function inTransaction<T>(
  adapter: DnaAdapter,
  path: string,
  mode: 'IMMEDIATE' | 'DEFERRED',
  work: (database: DnaHandle) => T,
): T {
  const database = adapter.open(path);
  let done: T;
  try {
    done = adapter.withTxn(database, mode, () => work(database));
  } catch (error) {
    quietly(() => database.close());
    throw error;
  }
  database.close();
  return done;
}

function describeFailure(adapter: DnaAdapter, error: unknown): DnaErrorDetail {
  if (error instanceof DuplicateToolError) {
    return { code: 'E_DUPLICATE_TOOL', tool_name: error.toolName };
  }
  if (adapter.isLockedError(error)) return { code: 'E_DB_LOCKED' };
  if (adapter.isCorruptError(error)) return { code: 'E_DB_CORRUPT' };
  return { code: 'E_IO', reason: messageOf(error) };
}

function refuse(detail: DnaErrorDetail): { ok: false; error: DnaError } {
  return { ok: false, error: { ...detail, retryable: detail.code === 'E_DB_LOCKED' } };
}

function insertInto(table: string, columns: readonly string[]): string {
  const values = columns.map(() => '?').join(', ');
  return `INSERT INTO ${table} (${columns.join(', ')}) VALUES (${values})`;
}

function valuesOf<T extends string>(row: Record<T, string>, columns: readonly T[]): string[] {
  return columns.map((column) => row[column]);
}

function textsOf<T extends string>(row: DnaRow, columns: readonly T[]): Record<T, string> {
  return Object.fromEntries(columns.map((column) => [column, String(row[column] ?? '')])) as Record<
    T,
    string
  >;
}

function quietly(work: () => void): void {
  try {
    work();
  } catch {
    // Report the original error, not this one.
  }
}
