// Passes an app's domain knowledge, the `domain_seed` of its manifest, to the agent. The engine
// stores it in its memory and skips seeds that it already has.
import { readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { KivoAgentEngine } from '@kivostrell/kivoagent';
import { messageOf } from '../../contracts/message-of.ts';
import { isRecord } from '../../contracts/records.ts';
import { resolveAppRuntimeDirPath } from '../app-home/app-layout.ts';
import { listAppIds, sanitizeAppId } from '../app-home/app-paths.ts';
import { KIVO_JSON, manifestOf } from '../app-home/kivo-json.ts';

const MAX_APPS_SCAN = 500;
const maxManifestBytes = 262_144;

type SeedConsumer = Pick<KivoAgentEngine, 'upsertDomainSeed'>;

/** Seeds that arrived while no engine was running; the latest one per app wins. */
const waiting = new Map<string, string>();

/** Fire and forget: never throws or blocks. */
export function notifyAppManifestChanged(
  engine: SeedConsumer | undefined,
  appId: string,
  seed?: Record<string, unknown>,
): void {
  const inline = inlineOf(seed);
  if (inline === undefined) {
    if (seed?.path) log(appId, 'path-based seeds are not supported, skipping');
  } else if (engine) {
    void ingest(engine, appId, inline);
  } else {
    waiting.set(appId, inline);
    log(appId, 'engine not running — queued for startup ingest');
  }
}

/** Gives a new engine the queued seeds and those of the installed apps. */
export async function drainAndScanDomainSeeds(engine: SeedConsumer): Promise<void> {
  for (const [appId, inline] of waiting) void ingest(engine, appId, inline);
  waiting.clear();
  const folders = await listAppIds();
  if (folders.length > MAX_APPS_SCAN) {
    console.warn(
      `[kivoagent:domain-seed] startup scan: exceeded MAX_APPS_SCAN=${MAX_APPS_SCAN}, stopping`,
    );
  }
  for (const folder of folders.slice(0, MAX_APPS_SCAN)) {
    const manifest = await readManifest(folder).catch(() => undefined);
    const inline = inlineOf(manifest?.domain_seed);
    if (manifest && inline) void ingest(engine, appIdOf(manifest, folder), inline);
  }
}

async function ingest(engine: SeedConsumer, appId: string, inline: string): Promise<void> {
  try {
    const reply = await engine.upsertDomainSeed({ appId, inline });
    if (reply.ok) log(appId, `ingest ok — ${reply.topicsIngested} topics`);
    else warn(appId, `ingest rejected — reason=${reply.reason} detail=${reply.detail ?? ''}`);
  } catch (error) {
    warn(appId, `ingest error — ${messageOf(error)}`);
  }
}

async function readManifest(folder: string): Promise<Record<string, unknown> | undefined> {
  const path = join(resolveAppRuntimeDirPath(folder) ?? '', KIVO_JSON);
  if ((await stat(path)).size > maxManifestBytes) return undefined;
  const record: unknown = JSON.parse(await readFile(path, 'utf8'));
  return isRecord(record) ? manifestOf(record) : undefined;
}

/** An app can only seed its own memory, whatever id its manifest claims. */
function appIdOf({ id }: Record<string, unknown>, folder: string): string {
  return typeof id === 'string' && sanitizeAppId(id) === folder ? id : folder;
}

function inlineOf(seed: unknown): string | undefined {
  const inline = isRecord(seed) ? seed.inline : undefined;
  return typeof inline === 'string' && inline !== '' ? inline : undefined;
}

const log = (appId: string, text: string) =>
  console.log(`[kivoagent:domain-seed] ${appId}: ${text}`);
const warn = (appId: string, text: string) =>
  console.warn(`[kivoagent:domain-seed] ${appId}: ${text}`);
