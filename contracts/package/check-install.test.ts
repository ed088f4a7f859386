import { expect, test } from 'vitest';
import { validateInstallBlobs } from './check-install.ts';
import type { PackageBlob } from './files.ts';
import { detectManifestKind } from './manifest-kind.ts';

const manifest = {
  format_version: 1,
  app_id: 'app.local.pomodoro-v2-ok',
  version: '1',
  lineage: 'l',
  name: 'n',
  description: '',
  runtime: 'node',
  runtime_version: '20',
  registry_rev: 1,
};
const text = (content: unknown): PackageBlob => ({
  kind: 'text',
  content: typeof content === 'string' ? content : JSON.stringify(content),
});
const files = {
  'manifest.json': text(manifest),
  'handlers.json': text({ format_version: 1, tools: [{ tool_name: 'a', handler: 'a' }] }),
  'server-config.json': text({ format_version: 1, server_name: 's', server_version: '1' }),
  'dna.db': { kind: 'binary', content: new Uint8Array([1]) } as PackageBlob,
  'index.html': text('<p>'),
};

test('a v1 package needs its five files, each well formed', () => {
  const cases: [change: Record<string, PackageBlob | undefined>, problems: string[]][] = [
    [{}, []],
    [{ 'dna.db': undefined }, ['dna.db: dna.db missing']],
    [{ 'dna.db': { kind: 'binary', content: new Uint8Array() } }, ['dna.db: dna.db is empty']],
    [{ 'dna.db': text('x') }, ['dna.db: dna.db must be binary blob']],
    [
      { 'manifest.json': text({ ...manifest, app_id: 'pomodoro' }) },
      [
        'manifest.json app_id: app_id must match reverse-DNS: all lowercase, each segment starts with [a-z], chars in [a-z0-9-] length 3-64, 2-4 segments. Got: "pomodoro"',
      ],
    ],
    [
      { 'manifest.json': text({ ...manifest, entry_html: '' }) },
      [' manifest.entry_html: entry_html target not found: '],
    ],
    [
      { 'server-config.json': text({ format_version: 2 }) },
      [
        'server-config.json format_version: must be 1',
        'server-config.json server_name: must be string',
        'server-config.json server_version: must be string',
      ],
    ],
  ];
  for (const [change, wanted] of cases) {
    const changed = Object.entries({ ...files, ...change }).filter(([, blob]) => blob);
    const check = validateInstallBlobs({ files: new Map(changed as [string, PackageBlob][]) });
    const problems = check.ok
      ? []
      : check.errors.map(
          ({ path, field, message }) => `${path}${field ? ` ${field}` : ''}: ${message}`,
        );
    expect(problems).toEqual(wanted);
  }
  const bare = validateInstallBlobs({ files: new Map([['manifest.json', text('{}')]]) });
  const ofManifest = bare.ok ? [] : bare.errors.filter((issue) => issue.path === 'manifest.json');
  expect(ofManifest).toHaveLength(9);
});

test('the package format is detected from the manifest', () => {
  const cases: [object, string][] = [
    [{ schema_version: 3, format_version: 1 }, 'v1'],
    [{ schema_version: 2, format_version: 1 }, 'E_BAD_MANIFEST undefined'],
    [{ schema_version: 3 }, 'E_BAD_MANIFEST schema_version'],
    [{}, 'E_BAD_MANIFEST format_version'],
  ];
  for (const [content, wanted] of cases) {
    const found = detectManifestKind({ files: new Map([['manifest.json', text(content)]]) });
    const [issue] = found.kind === 'unknown' ? found.errors : [];
    expect(issue ? `${issue.code} ${issue.field}` : found.kind).toBe(wanted);
  }
});
