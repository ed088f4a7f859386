import type { Endpoint } from '@kivostrell/model-catalog/types';
import { expect, test } from 'vitest';
import { initialProbe, type ProtocolProbe } from '../../model-config/setup/form.ts';
import { protocolChoices } from './protocol-choices.ts';

test("an address is offered with the catalog's protocols, else with those worth a try", () => {
  const anthropicOnly = [{ protocol: 'anthropic', baseUrl: 'https://a.test' }] as Endpoint[];
  const answers = { status: 'reachable-only' } as const;
  const known = { status: 'catalog', baseUrl: 'https://a.test' } as const;
  const cases: [Partial<ProtocolProbe>, Endpoint[], string][] = [
    [{}, [], 'anthropic openai-chat → anthropic'],
    [{ 'openai-responses': answers }, [], 'anthropic openai-chat openai-responses → anthropic'],
    [{ selected: 'openai-chat' }, anthropicOnly, 'anthropic openai-chat → openai-chat'],
    [{ 'openai-chat': known }, [], 'openai-chat → openai-chat'],
  ];
  for (const [probe, endpoints, expected] of cases) {
    const { listed, shown } = protocolChoices({ ...initialProbe, ...probe }, endpoints);
    expect(`${listed.join(' ')} → ${shown}`).toBe(expected);
  }
});
