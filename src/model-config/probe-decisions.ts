// Decisions based on protocol probe results: whether to keep probing, what to offer and to select.
import { type ProtocolKind, protocolKinds } from '@kivostrell/model-catalog/types';

export type SetupProbeStatus =
  | 'idle'
  | 'probing'
  /** Known from the catalog, not tried. */
  | 'catalog'
  /** The endpoint responds, but not with a chat response. */
  | 'reachable-only'
  | 'ok'
  | 'fail';

type SetupConcreteProtocol = ProtocolKind;
/** In the order in which they are preferred. */
export const SETUP_CONCRETE_PROTOCOLS = protocolKinds;

interface Row {
  status: SetupProbeStatus;
  baseUrl?: string | undefined;
}
type PrimaryProbeSnapshot = Readonly<Record<'anthropic' | 'openai-chat', Row>>;
type ProtocolChoiceSnapshot = Readonly<Record<SetupConcreteProtocol, Row>>;
export type FullProbeSnapshot = ProtocolChoiceSnapshot & {
  readonly selected: SetupConcreteProtocol | 'unknown';
};

const isConfirmedProbeStatus = (status: SetupProbeStatus): boolean => status === 'ok';

/** A path that is only reachable doesn't end the search for a better one of that protocol. */
export const shouldSkipRemainingProtocolCandidates = isConfirmedProbeStatus;

const countConfirmedPrimaryProtocols = (probe: PrimaryProbeSnapshot): number =>
  [probe.anthropic, probe['openai-chat']].filter(({ status }) => isConfirmedProbeStatus(status))
    .length;

export const shouldProbeResponsesAfterPrimary = (probe: PrimaryProbeSnapshot): boolean =>
  countConfirmedPrimaryProtocols(probe) === 0;

const rowsOf = (probe: ProtocolChoiceSnapshot) =>
  SETUP_CONCRETE_PROTOCOLS.map((kind) => probe[kind]);

export const hasConfirmedProtocol = (probe: ProtocolChoiceSnapshot): boolean =>
  rowsOf(probe).some(({ status }) => isConfirmedProbeStatus(status));

const hasCatalogProtocolRows = (probe: ProtocolChoiceSnapshot): boolean =>
  rowsOf(probe).some(({ status, baseUrl }) => status === 'catalog' && Boolean(baseUrl));

export function shouldShowConnectionProtocolPicker(
  probe: ProtocolChoiceSnapshot,
  options: { showProbe: boolean; isProbing: boolean; catalogProtocolCount?: number | undefined },
): boolean {
  const { showProbe, isProbing, catalogProtocolCount = 0 } = options;
  if (!showProbe || isProbing) return false;
  return hasConfirmedProtocol(probe) || hasCatalogProtocolRows(probe) || catalogProtocolCount > 0;
}

export function shouldShowNoUsableProtocolWarning(
  probe: ProtocolChoiceSnapshot,
  options: {
    showProbe: boolean;
    isProbing: boolean;
    probeAttempted: boolean;
    hasProviderMatch: boolean;
    authFailed?: boolean | undefined;
  },
): boolean {
  const { showProbe, isProbing, probeAttempted, hasProviderMatch, authFailed } = options;
  const isDue = showProbe && !isProbing && probeAttempted && hasProviderMatch && !authFailed;
  return isDue && !hasConfirmedProtocol(probe);
}

/** Keeps the user's choice among the catalog's protocols; otherwise the best result decides. */
export function chooseSelectedProtocolAfterProbe(
  probe: FullProbeSnapshot,
  options: {
    catalogProtocols?: readonly SetupConcreteProtocol[] | undefined;
    catalogDefaultProtocol?: SetupConcreteProtocol | null | undefined;
  } = {},
): { selected: SetupConcreteProtocol; guessFallback: boolean } {
  const { catalogProtocols = [], catalogDefaultProtocol } = options;
  const offered = [probe.selected, catalogDefaultProtocol, catalogProtocols[0]].find((protocol) =>
    (catalogProtocols as readonly unknown[]).includes(protocol),
  );
  if (offered) return { selected: offered as SetupConcreteProtocol, guessFallback: false };
  for (const wanted of ['ok', 'reachable-only']) {
    const selected = SETUP_CONCRETE_PROTOCOLS.find((kind) => probe[kind].status === wanted);
    if (selected) return { selected, guessFallback: false };
  }
  return { selected: 'openai-chat', guessFallback: true };
}
