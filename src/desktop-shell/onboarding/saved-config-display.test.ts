import { expect, test } from 'vitest';
import { createTranslator } from '../../../contracts/texts/translator.ts';
import type { SavedModelConfig } from '../../model-config/saved-configs.ts';
import { catalog } from '../../texts/catalog.ts';
import { metaParts, savedConfigMeta } from './saved-config-display.ts';

test('a saved route reads as its model, protocol, address, key and last use', () => {
  const meta = (entry: Partial<SavedModelConfig>, locale: 'en' | 'zh' = 'en') =>
    metaParts(
      savedConfigMeta(
        { model: 'm', ...entry } as SavedModelConfig,
        createTranslator(catalog, () => locale),
      ),
    );
  const used = new Date(2026, 2, 7).getTime();
  const route = {
    protocol: 'openai-responses',
    baseUrl: 'https://api.test:8443/v1//?key=1',
    hasKey: true,
    keyFingerprint: 'missing-key:a1b2',
    lastUsedAt: used,
  };
  expect(meta(route)).toEqual(['m', 'Responses', 'api.test/v1', 'Key #A1B2', 'Used 03-07']);
  expect(meta({ hasKey: true, lastUsedAt: used }, 'zh')).toEqual([
    'm',
    '协议未知',
    '默认端点',
    '含密钥',
    '03-07 使用',
  ]);
  expect(meta({ baseUrl: ' HTTP://no address/ ', lastUsedAt: 0 })).toEqual([
    'm',
    'Unknown protocol',
    'no address',
    'No key',
  ]);
  expect(meta({ baseUrl: 'localhost:8080/' })).toContain('localhost:8080');
});
