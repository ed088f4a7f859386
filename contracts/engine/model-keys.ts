// The environment variables that can hold a model key.
import { shippedProviders } from '@kivostrell/model-catalog/shipped';
import { getCatalog } from '@kivostrell/model-catalog/store';
import { ownValue } from '../records.ts';

/** Of providers whose own tools don't call it after the provider. */
const usualVariables: Readonly<Record<string, readonly string[]>> = {
  anthropic: ['ANTHROPIC_API_KEY', 'ANTHROPIC_AUTH_TOKEN'],
  google: ['GEMINI_API_KEY', 'GOOGLE_API_KEY'],
  kimi: ['MOONSHOT_API_KEY', 'KIMI_API_KEY'],
  qwen: ['DASHSCOPE_API_KEY', 'QWEN_API_KEY'],
};

/** The service may have added providers to the catalog since this version was released. */
const listProviderIds = () =>
  [...shippedProviders, ...(getCatalog()?.providers ?? [])].map(({ id }) => id);

/** The key variables of a provider in the catalog; the first that is set wins. */
export function keyVariablesOf(providerId: string): readonly string[] {
  if (!listProviderIds().includes(providerId)) return [];
  const usual = `${providerId.toUpperCase().replace(/\W/g, '_')}_API_KEY`;
  return ownValue(usualVariables, providerId) ?? [usual];
}

type Environment = Record<string, string | undefined>;

/** For the environment of a child process. Names are case-insensitive on Windows. */
export function withoutModelKeys(env: Environment): Environment {
  const hidden = new Set([
    'KIVOSTRELL_MODEL_API_KEY',
    // Signs the tickets for speech recognition.
    'KIVO_HMAC_SECRET',
    ...listProviderIds().flatMap(keyVariablesOf),
  ]);
  return Object.fromEntries(
    Object.entries(env).filter(([name]) => !hidden.has(name.toUpperCase())),
  );
}
