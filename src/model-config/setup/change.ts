// Every change of the form goes through here, so that two rules always hold: an address that the
// catalog knows stays on the catalog's endpoint, and a key stays with its host.
import type { ProviderEntry } from '@kivostrell/model-catalog/types';
import { getOnboardingProviders } from '../catalog-store.ts';
import { hostOf, stripVersionPath } from '../route-helpers.ts';
import { type SetupForm, useSetupForm } from './form.ts';
import {
  catalogProbeForProvider,
  catalogTargetOf,
  isConcreteProtocol,
  offers,
  setupTargetOf,
} from './targets.ts';

export const getForm = useSetupForm.getState;

export function change(patch: Partial<SetupForm>): void {
  const previous = getForm();
  const next = alignWithCatalog({ ...previous, ...patch });
  const host = targetHostOf(next);
  const hasMoved = host !== targetHostOf(previous);
  useSetupForm.setState(hasMoved ? moveKey(next, host) : next);
}

/** After this, what was tested says nothing about the form. */
export const untested: Partial<SetupForm> = {
  saveStatus: 'idle',
  saveError: null,
  forceSaveAllowed: false,
  testStatus: { kind: 'idle' },
};

export const targetHostOf = (
  form: SetupForm,
  providers: readonly ProviderEntry[] = getOnboardingProviders(),
): string => hostOf(setupTargetOf(form, providers)?.baseUrl);

/** The key for a request to this host, which owns it from then on; empty when it is another's. */
export function claimKey(host: string): string {
  const { apiKey, keyHost, knownKeys } = getForm();
  const key = apiKey.trim();
  if (!key || !host || (keyHost && keyHost !== host)) return '';
  useSetupForm.setState({ keyHost: host, knownKeys: { ...knownKeys, [host]: key } });
  return key;
}

/** A key that no host has seen yet moves along; any other stays behind and comes back with its host. */
function moveKey(form: SetupForm, host: string): SetupForm {
  if (form.apiKey && !form.keyHost) return form;
  const apiKey = form.knownKeys[host] ?? '';
  return { ...form, apiKey, keyHost: apiKey ? host : undefined };
}

function alignWithCatalog(form: SetupForm): SetupForm {
  const { knownProvider: provider, probe, customModel } = form;
  if (form.configMode !== 'connection' || !provider) return form;
  const selected = isConcreteProtocol(probe.selected) ? probe.selected : undefined;
  // A protocol that the provider doesn't list is the person's own attempt.
  if (selected && !offers(provider, selected)) return form;
  const target = catalogTargetOf(provider, customModel, selected);
  const isSame = comparableUrl(form.customBaseUrl) === comparableUrl(target.baseUrl);
  const aligned = isSame ? form : { ...form, customBaseUrl: target.baseUrl };
  const rows = [probe.anthropic, probe['openai-chat'], probe['openai-responses']];
  const isUntried = rows.every(({ status }) => status === 'idle' || status === 'catalog');
  if (!isUntried) return aligned;
  return {
    ...aligned,
    probe: catalogProbeForProvider(provider, customModel, target.protocol),
    probeProgress: { done: 0, total: 0 },
  };
}

const comparableUrl = (url: string) => stripVersionPath(URL.parse(url.trim())?.href ?? url);
