// Every form update goes through here to keep two invariants: a base URL that the catalog knows
// uses the catalog's endpoint, and an API key is only ever sent to one host.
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

/** Resets the test and save status; part of every edit that invalidates them. */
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

/** Binds the entered key to this host and returns it; empty when it is bound to another host. */
export function claimKey(host: string): string {
  const { apiKey, keyHost, knownKeys } = getForm();
  const key = apiKey.trim();
  if (!key || !host || (keyHost && keyHost !== host)) return '';
  useSetupForm.setState({ keyHost: host, knownKeys: { ...knownKeys, [host]: key } });
  return key;
}

/** On a host change an unbound key stays in the field; a bound one is swapped for the new host's. */
function moveKey(form: SetupForm, host: string): SetupForm {
  if (form.apiKey && !form.keyHost) return form;
  const apiKey = form.knownKeys[host] ?? '';
  return { ...form, apiKey, keyHost: apiKey ? host : undefined };
}

function alignWithCatalog(form: SetupForm): SetupForm {
  const { knownProvider: provider, probe, customModel } = form;
  if (form.configMode !== 'connection' || !provider) return form;
  const selected = isConcreteProtocol(probe.selected) ? probe.selected : undefined;
  // Leave the form alone when the user picked a protocol that the provider doesn't list.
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
