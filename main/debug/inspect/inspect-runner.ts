// Gathers the scopes of an inspection, and moves what is too large into the run's store.
import { formatStreamCursor } from '../../../contracts/debug/cursor.ts';
import {
  HEAVY_SCOPES,
  type InspectError,
  type InspectOptions,
  type InspectResult,
  PRESET_SCOPES,
  RUNTIME_SCOPES,
  SCOPES,
  type Scope,
} from '../../../contracts/debug/inspect.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { isOneOf, ownValue } from '../../../contracts/records.ts';
import type { AppViewEntry } from '../../app-views/view-entry.ts';
import { hideTypedPasswords } from '../../logs/typed-passwords.ts';
import { withLivePage } from '../page/live-page.ts';
import { getOrCreateRunStore, newRunId } from '../runs.ts';
import { jsonBytes } from '../utf8.ts';
import { type Inspection, scopeReaders } from './scopes.ts';

const MAX_SCOPES = 5;
/** Leaves room for the rest of a 50 KB reply. */
const MAX_EVIDENCE_BYTES = 49_000;
/** Redaction would take the digits of their ids and digests for phone numbers. */
const HOST_SCOPES: Scope[] = ['artifacts', 'patches', 'capability', 'config'];

export async function runInspection(
  entry: AppViewEntry,
  options: InspectOptions,
): Promise<InspectResult | InspectError> {
  const scopes = selectScopes(options);
  if (!Array.isArray(scopes)) return scopes;
  const runId = options.run_id ?? newRunId();
  const evidence: InspectResult['evidence'] = await withLivePage(entry, async (live) => {
    const inspection = { live, appId: entry.appId, runId, options };
    return Object.fromEntries(
      await Promise.all(scopes.map(async (scope) => [scope, await gather(scope, inspection)])),
    );
  });

  const summary = Object.entries(evidence)
    .map(([scope, value]) => describe(scope, value))
    .join(', ');
  const lastSeq = Array.isArray(evidence.timeline) ? evidence.timeline.at(-1)?.seq : undefined;
  const truncated = moveOutLargest(evidence, runId);
  return {
    ok: true,
    evidence,
    summary,
    meta: {
      cost_class: costOf(scopes),
      truncated,
      ...((truncated || scopes.includes('baseline_diff')) && { run_id: runId }),
      ...(truncated && { next_hint: 'Read the referenced evidence with fetch_ref' }),
      ...(lastSeq !== undefined && { nextCursor: formatStreamCursor(runId, 'main', lastSeq) }),
    },
  };
}

function selectScopes({ preset, scopes = [] }: InspectOptions): Scope[] | InspectError {
  const refuse = (errorCode: InspectError['errorCode'], msg: string): InspectError => ({
    ok: false,
    errorCode,
    msg,
    recommended_preset: 'triage',
    recommended_scopes: [...PRESET_SCOPES.triage],
  });
  const ofPreset = preset ? ownValue<readonly Scope[]>(PRESET_SCOPES, preset) : [];
  if (!ofPreset)
    return refuse(
      'SCOPE_UNKNOWN',
      `Unknown preset "${preset}". Use one of: ${Object.keys(PRESET_SCOPES).join(', ')}`,
    );
  const selected = [...new Set(ofPreset.concat(scopes))];
  const unknown = selected.filter((scope) => !SCOPES.includes(scope));
  if (selected.length === 0) return refuse('MISSING_SCOPES', 'Name scopes or a preset');
  if (unknown.length > 0)
    return refuse(
      'SCOPE_UNKNOWN',
      `Unknown scope "${unknown[0]}". Use any of: ${SCOPES.join(', ')}`,
    );
  if (selected.length > MAX_SCOPES)
    return refuse('SCOPES_TOO_MANY', `At most ${MAX_SCOPES} scopes per request`);
  if (selected.filter(isHeavy).length > 1)
    return refuse('HEAVY_SCOPE_LIMIT', `At most one of ${HEAVY_SCOPES.join(', ')} per request`);
  return selected;
}

async function gather(scope: Scope, inspection: Inspection): Promise<unknown> {
  const { live, appId, options } = inspection;
  try {
    const raw = await scopeReaders[scope](inspection);
    const value = HOST_SCOPES.includes(scope) ? hideTypedPasswords(appId, raw) : live.redact(raw);
    return Array.isArray(value)
      ? value.filter((event) => passesFilter(event, options.filter))
      : value;
  } catch (error) {
    return { unavailable: live.redact(messageOf(error)) };
  }
}

function passesFilter(
  event: object,
  { ruleId, contains, sinceTs }: InspectOptions['filter'] = {},
): boolean {
  const text = JSON.stringify(event).toLowerCase();
  const isTooOld =
    sinceTs !== undefined && 'ts' in event && new Date(event.ts as string).getTime() < sinceTs;
  return (
    !isTooOld &&
    [ruleId, contains].every((needle) => !needle || text.includes(needle.toLowerCase()))
  );
}

/** Returns whether anything was moved. */
function moveOutLargest(evidence: InspectResult['evidence'], runId: string): boolean {
  const bySize = (Object.keys(evidence) as Scope[]).sort(
    (a, b) => jsonBytes(evidence[b]) - jsonBytes(evidence[a]),
  );
  let hasMoved = false;
  for (const scope of bySize) {
    if (jsonBytes(evidence) <= MAX_EVIDENCE_BYTES) break;
    Object.assign(evidence, { [scope]: getOrCreateRunStore(runId).store(evidence[scope], scope) });
    hasMoved = true;
  }
  return hasMoved;
}

function describe(scope: string, value: object): string {
  if (Array.isArray(value)) return `${scope} (${value.length})`;
  return 'unavailable' in value ? `${scope} (unavailable)` : scope;
}

const isHeavy = (scope: Scope) => isOneOf<Scope>(HEAVY_SCOPES, scope);

function costOf(scopes: Scope[]): InspectResult['meta']['cost_class'] {
  if (scopes.some(isHeavy)) return 'high';
  return RUNTIME_SCOPES.some((scope) => scopes.includes(scope)) ? 'mid' : 'low';
}
