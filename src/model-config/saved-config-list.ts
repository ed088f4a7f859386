// The identity of saved routes, and the merging of duplicates.
import { withoutEndSlashes } from '../../contracts/end-slashes.ts';
import { sha256 } from '../log-client.ts';

/** A route that has worked. Its key is stored as a separate secret, never here. */
export interface SavedModelConfig {
  id: string;
  label: string;
  provider: string;
  model: string;
  baseUrl?: string | undefined;
  /** Missing on entries from before protocols were recorded. */
  protocol?: string | undefined;
  endpointPath?: string | undefined;
  connectionMode: string;
  configMode: string;
  providerLabel: string;
  hasKey: boolean;
  keyFingerprint?: string | undefined;
  createdAt: number;
  lastUsedAt: number;
}

type Identity = Partial<
  Pick<SavedModelConfig, 'protocol' | 'baseUrl' | 'model' | 'keyFingerprint'>
>;

const digest = (text: string) => sha256(text).slice(0, 24);

/** Equal for equal keys; the key can't be read back. */
export const computeKeyFingerprint = (apiKey: string | undefined): string =>
  apiKey ? digest(`key:${apiKey}`) : 'no-key';

export const computeRouteId = (fields: Identity): string => digest(routeIdentityKey(fields));

function routeIdentityKey(fields: Identity, { omitProtocol = false } = {}): string {
  const { protocol = '', baseUrl = '', model = '', keyFingerprint = '' } = fields;
  const shared = [withoutEndSlashes(baseUrl), model, keyFingerprint];
  return JSON.stringify(omitProtocol ? shared : [protocol, ...shared]);
}

/** An entry without a protocol matches the same route with any protocol. */
export function isRouteIdentityMatch(one: Identity, other: Identity): boolean {
  const omitProtocol = !one.protocol || !other.protocol;
  return routeIdentityKey(one, { omitProtocol }) === routeIdentityKey(other, { omitProtocol });
}

interface SavedConfigDedupeGroup {
  entries: SavedModelConfig[];
  concreteProtocol: string;
}

/** Most recently used first. */
export function dedupeSavedConfigList(list: readonly SavedModelConfig[]): SavedModelConfig[] {
  const groups: SavedConfigDedupeGroup[] = [];
  const byId = new Map<string, SavedConfigDedupeGroup>();
  const byRoute = new Map<string, SavedConfigDedupeGroup>();
  /** Both keyed without the protocol: the latest group that has none, and the first group seen. */
  const withoutProtocol = new Map<string, SavedConfigDedupeGroup>();
  const firstSeen = new Map<string, SavedConfigDedupeGroup>();

  for (const entry of list.toSorted((one, other) => lastUse(other) - lastUse(one))) {
    const { id, protocol = '' } = entry;
    const route = routeIdentityKey(entry);
    const bareRoute = routeIdentityKey(entry, { omitProtocol: true });
    const loose = (protocol ? withoutProtocol : firstSeen).get(bareRoute);
    let group = [byId.get(id), byRoute.get(route), loose].find(
      (known) => known && fits(protocol, known.concreteProtocol),
    );
    if (!group) {
      group = { entries: [], concreteProtocol: '' };
      groups.push(group);
    }
    group.entries.push(entry);
    group.concreteProtocol ||= protocol;

    byId.set(id, group);
    byRoute.set(route, group);
    if (!protocol) withoutProtocol.set(bareRoute, group);
    if (!firstSeen.has(bareRoute)) firstSeen.set(bareRoute, group);
  }
  return groups.map(({ entries }) => entries.reduce(mergeSavedConfigEntry));
}

const lastUse = ({ lastUsedAt }: SavedModelConfig) => lastUsedAt || 0;
const fits = (one: string, other: string) => !one || !other || one === other;

/** Takes the labels from the newer entry, and the route from the one that has a protocol. */
function mergeSavedConfigEntry(newer: SavedModelConfig, older: SavedModelConfig): SavedModelConfig {
  const { id, provider, baseUrl, protocol, endpointPath } =
    older.protocol && !newer.protocol ? older : newer;
  return {
    ...newer,
    id,
    provider,
    baseUrl,
    protocol,
    endpointPath,
    createdAt: Math.min(newer.createdAt, older.createdAt),
    lastUsedAt: Math.max(lastUse(newer), lastUse(older)),
  };
}
