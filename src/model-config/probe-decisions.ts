// What the results of protocol probes mean: when to go on, what to offer, what to choose.
import type { ProtocolKind } from '@kivostrell/model-catalog/types';

export type SetupProbeStatus =
  | 'idle'
  | 'probing'
  /** Known from the catalog, not tried. */
  | 'catalog'
  /** Something answers, but not as a chat. */
  | 'reachable-only'
  | 'ok'
  | 'fail';

export type SetupConcreteProtocol = ProtocolKind;
