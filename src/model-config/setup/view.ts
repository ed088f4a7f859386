// What a screen needs to know beyond the form's own fields.
import type { Endpoint, ProtocolKind, ProviderEntry } from '@kivostrell/model-catalog/types';

export interface SetupView {
  /** For the provider dropdown. */
  providers: readonly ProviderEntry[];
  selectedProvider: ProviderEntry | undefined;
  /** The endpoint that the chosen provider is asked at. */
  officialEndpoint: Endpoint | undefined;
  /** Model ids to offer in the open mode. */
  modelChoices: readonly string[];
  /** A stored key serves for the chosen host: an empty key field shows "••••••••". */
  hasExistingKey: boolean;
  canSave: boolean;
  /** Text of the error box; none hides it. */
  errorText: string | undefined;

  /** The known provider's endpoints, for the protocol summary. */
  catalogEndpoints: readonly Endpoint[];
  showsProtocolPicker: boolean;
  showsNoProtocolWarning: boolean;
  /** People may probe a path of their own under a chip. */
  takesOwnPath: boolean;
  isProbing: boolean;
  /** Placeholder of a chip's own path. */
  defaultPathFor(protocol: ProtocolKind): string;
}
