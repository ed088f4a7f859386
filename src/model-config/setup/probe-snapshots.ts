// Persists probe results for the next time a connection is opened, without keys or messages.
import type { ProtocolKind } from '@kivostrell/model-catalog/types';
import { isRecord } from '../../../contracts/records.ts';
import { readPreference, writePreference } from '../../store/ui/preferences.ts';
import { SETUP_CONCRETE_PROTOCOLS } from '../probe-decisions.ts';
import { initialProbe, type ProtocolProbe, type SetupForm } from './form.ts';

const storageKey = 'kivoagent-connection-probes';
const maxSnapshots = 20;

interface ConnectionProbeSnapshot {
  baseUrl: string;
  model: string;
  probe: ProtocolProbe;
  models: readonly string[];
}

export const loadConnectionProbeSnapshot = (
  baseUrl: string,
  model: string,
): ConnectionProbeSnapshot | undefined =>
  readAll().find((snapshot) => snapshot.baseUrl === baseUrl && snapshot.model === model);

export function saveConnectionProbeSnapshot(form: SetupForm): void {
  const { customBaseUrl: baseUrl, customModel: model, customFetchedModels } = form;
  const others = readAll().filter((old) => old.baseUrl !== baseUrl || old.model !== model);
  const probe = { ...form.probe };
  for (const protocol of SETUP_CONCRETE_PROTOCOLS)
    probe[protocol] = withoutEvidence(probe, protocol);
  const snapshot = { baseUrl, model, probe, models: customFetchedModels ?? [] };
  writePreference(storageKey, JSON.stringify([snapshot, ...others].slice(0, maxSnapshots)));
}

function withoutEvidence(probe: ProtocolProbe, protocol: ProtocolKind) {
  const { evidence: _evidence, ...row } = probe[protocol];
  return row;
}

function readAll(): ConnectionProbeSnapshot[] {
  try {
    const stored: unknown = JSON.parse(readPreference(storageKey) ?? '[]');
    return Array.isArray(stored) ? stored.filter(isSnapshot) : [];
  } catch {
    return [];
  }
}

const isSnapshot = (value: unknown): value is ConnectionProbeSnapshot =>
  isRecord(value) &&
  Array.isArray(value.models) &&
  isRecord(value.probe) &&
  Object.keys(initialProbe).every((name) => name in (value.probe as object));
