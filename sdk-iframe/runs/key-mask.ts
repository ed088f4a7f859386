import { maskKeyInText } from '@kivostrell/node-kit/mask-key';

/** For what a run reports: a provider's error, or the model itself, may quote the key. */
export function createKeyMask(apiKey: string) {
  // A placeholder such as "none" is no secret, and would garble ordinary text.
  const secret = apiKey.length >= 8 ? apiKey : '';
  return <Data extends object | string>(data: Data): Data =>
    JSON.parse(JSON.stringify(data), (_name, value) =>
      typeof value === 'string' ? maskKeyInText(value, secret) : value,
    );
}
