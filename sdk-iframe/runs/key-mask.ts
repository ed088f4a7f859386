import { maskKeyInText } from '@kivostrell/node-kit/mask-key';

/** For what a run reports: a provider's error, or the model itself, may quote the key. */
export function createKeyMask(apiKey: string) {
  // A placeholder such as "none" is no secret, and would garble ordinary text.
  const secret = apiKey.length >= 8 ? apiKey : '';
  const secretAsJson = JSON.stringify(secret.trim()).slice(1, -1);
  const mask = (_name: string, value: unknown) =>
    typeof value === 'string' ? maskKeyInText(value, secret) : value;
  return <Data extends object | string>(data: Data): Data => {
    const json = JSON.stringify(data);
    // Every delta of a stream comes through here, and a reviver makes parsing several times slower.
    return JSON.parse(json, secret && json.includes(secretAsJson) ? mask : undefined);
  };
}
