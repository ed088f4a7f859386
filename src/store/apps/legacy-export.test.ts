import { expect, test, vi } from 'vitest';
import { emptyPrompt, type KivoAppPackage } from './app-entry.ts';
import { type ExportOpts, exportKivoFileAsBlob } from './legacy-export.ts';

const manifest = { id: 'weather', name: 'Weather' };
const prompt = { seed: { goal: 'rain' }, current: { goal: 'sun' } };
const withHistory = { ...prompt, history: ['my diary'] };
const field = { key: 'KEY', sensitive: true };
const setup = { config_fields: [{ ...field, default: 'hunter22' }] };

async function exported(
  files: Record<string, unknown>,
  fields: Partial<KivoAppPackage> = {},
  options: ExportOpts = {},
) {
  vi.stubGlobal('desktopAPI', {
    appHtmlRead: async () => files['index.html'],
    kivoagentReadAppFile: async (_: string, name: string) => JSON.stringify(files[name]),
    kivoagentGetRuntimeMetadata: async () => ({ model: 'model-1' }),
  });
  const pkg = { manifest, prompt: emptyPrompt(), ...fields };
  const app = { package: pkg, status: 'active', installedAt: '', updatedAt: '' } as const;
  return JSON.parse(await (await exportKivoFileAsBlob(app, options)).text());
}

test('secrets and history that only the files on disk name stay out unless asked for', async () => {
  const files = {
    'index.html': '<p>hunter22</p>',
    'setup.json': setup,
    'dna.json': { prompt: { ...withHistory, seed_hash: 'ab' } },
  };
  const lineage = { model_lineage: ['model-1'] };
  expect(await exported(files, { session: { original_intent: 'x' } })).toEqual({
    manifest,
    html: '<p>{{KEY}}</p>',
    setup: { config_fields: [field] },
    prompt: { ...prompt, ...lineage },
  });
  expect(await exported(files, {}, { includeConfig: true, includePromptHistory: true })).toEqual({
    manifest,
    html: '<p>hunter22</p>',
    setup,
    prompt: { ...withHistory, ...lineage },
  });
});

test('an identity record is no prompt, and a session gives no history away', async () => {
  const files = { 'index.html': '<p>', 'dna.json': { dna_id: 'id' } };
  const kept = await exported(files, { prompt: withHistory, session: { prompt: withHistory } });
  expect([kept.prompt.seed, kept.session]).toEqual([prompt.seed, { prompt }]);
  const bare = await exported(files, { session: { original_intent: 'snow' } });
  expect([bare.prompt.current, bare.session]).toEqual([{ goal: 'snow', notes: '' }, undefined]);
});

test('an app whose page cannot be read is not exported', async () => {
  await expect(exported({})).rejects.toThrow('could not be read');
});
