// All that a set-up screen needs. Every operation is a plain function: it changes `useSetupForm` and
// never throws. The bodies that only set a field get their full work next.
import type { ProtocolKind } from '@kivostrell/model-catalog/types';
import type { SavedModelConfig } from '../saved-config-list.ts';
import { emptyForm, type SetupMode, useSetupForm } from './form.ts';
import type { SetupView } from './view.ts';

export * from './form.ts';
export type { SetupView } from './view.ts';

const set = useSetupForm.setState;

/** For the screen's mount effect: fills the form from the live route; returns the clean-up. */
export function openSetup(): () => void {
  return () => set(emptyForm, true);
}

/** What to draw beyond the form's fields; the same object while nothing changes. */
export function useSetupView(): SetupView {
  useSetupForm();
  return {
    providers: [],
    selectedProvider: undefined,
    officialEndpoint: undefined,
    modelChoices: [],
    hasExistingKey: false,
    canSave: false,
    errorText: undefined,
    catalogEndpoints: [],
    showsProtocolPicker: false,
    showsNoProtocolWarning: false,
    takesOwnPath: false,
    isProbing: false,
    defaultPathFor: () => '',
  };
}

/** A click on a tab. */
export const selectConfigMode = (configMode: SetupMode) => set({ configMode });
/** Every change of the key field, in both modes. */
export const handleKeyChange = (apiKey: string) => set({ apiKey });

/** A choice in the provider dropdown: the label that it emits. */
export const handleProviderChange = (selectedLabel: string) => set({ selectedLabel });
/** A choice in the protocol switch of the official-key form. */
export const handleProtocolChange = (selectedProtocol: ProtocolKind) => set({ selectedProtocol });
/** A model chosen or added in the official-key form. */
export const handleModelChange = (model: string) => set({ model });
export async function handleRefreshProviders(): Promise<void> {}

/** Every change of the address field. */
export const handleBaseUrlChange = (customBaseUrl: string) => set({ customBaseUrl });
/** When the address field is left or Enter is pressed: checks the address, then lists its models. */
export async function normalizeCustomBaseUrl(): Promise<void> {}
/** The refresh button of the model field; leaving the key field does it too. */
export async function runFetchCustomModels(): Promise<void> {}
/** A model chosen, or typed and confirmed: it starts paid probes, so never call it for each key. */
export const handleCustomModelChange = (customModel: string) => set({ customModel });
/** A click on a chip or a choice in the protocol summary. */
export function handleProtocolOverride(_protocol: ProtocolKind): void {}
/** The text under a chip. */
export function handleEndpointInput(_protocol: ProtocolKind, _path: string): void {}
/** The button under a chip. */
export async function runCustomEndpointProbe(_protocol: ProtocolKind, _path: string) {}

/** The save button, and "save anyway" while `forceSaveAllowed`. `embedded`: the settings view. */
export async function handleSave(_options: { embedded: boolean }): Promise<void> {}
/** Leaves the full page without saving. */
export function handleSkip(): void {}

/** A click in the full list of saved routes: fills the form, makes nothing live. */
export async function previewSavedConfig(_entry: SavedModelConfig): Promise<void> {}
/** The bin in that list. */
export async function handleDeleteSavedConfig(_id: string): Promise<void> {}
