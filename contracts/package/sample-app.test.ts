// Each case changes one line of a valid app and checks the resulting error.
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import { findManifestProblems, validateManifestV2 } from '../manifest/validate.ts';
import { validateV2PackageFiles } from './check-files.ts';
import { findCompanionProblems } from './companion-files.ts';
import { type PackageBlob, type PackageIssue, toPackageBlob } from './files.ts';
import { findGaps } from './find-gaps.ts';
import { detectManifestKind } from './manifest-kind.ts';
import { readAppFolder } from './read-app-folder.ts';

const folder = fileURLToPath(new URL('../../testing/sample-apps/notebook', import.meta.url));
const { files } = readAppFolder(folder);
const manifest = JSON.parse(String(files.get('manifest.json')?.content));

function findProblems(changed: ReadonlyMap<string, PackageBlob>): PackageIssue[] {
  const app = { files: changed };
  const found = detectManifestKind(app);
  if (found.kind !== 'v2') return found.kind === 'unknown' ? found.errors : [];
  const check = validateV2PackageFiles(app, found.manifest);
  return [...(check.ok ? [] : check.errors), ...findGaps(app, found.manifest)];
}

test('the sample app is valid', () => {
  expect([...findProblems(files), ...findCompanionProblems({ files })]).toEqual([]);
});

const lib = {
  id: 'kit',
  version: '1.0.0',
  global: 'Kit',
  cdn: 'https://cdn.example/kit.js',
  integrity: 'sha384-AAAA',
};
const withCapability = (...capabilities: string[]) => ({ capabilities });
const spawning = (binary: object) => ({
  ...withCapability('host.process.spawn'),
  runtimes: [{ kind: 'node', version: '>=20' }],
  binaries: [{ name: 'tool', ...binary }],
});
const hash = '0'.repeat(64);

const manifestRefusals: [change: object, message: string | undefined][] = [
  [{ schema_version: '2' }, 'schema_version must be exactly 2, got "2"'],
  [{ id: undefined }, 'id must be a non-empty string'],
  [{ version: '' }, 'version must be a non-empty semver string'],
  [{ color: null }, 'color must be a string if present'],
  [{ entry: '../index.html' }, 'entry must be a POSIX relative path'],
  [{ entry: 'app.html' }, 'entries[] does not include the declared entry path "app.html"'],
  [{ icon: { svg: 'icons\\icon.svg' } }, 'icon.svg must be a POSIX relative path'],
  [
    { icon: { svg: 'icon.svg', sizes: { big: 'big.png' } } },
    'icon.sizes key "big" must be numeric string (pixel size)',
  ],
  [{ capabilities: [1] }, 'capabilities[] entries must be strings'],
  [{ listen_ports: [1024, [3000, 3000], 65535] }, undefined],
  [{ listen_ports: [80] }, 'listen_ports[0] must be an integer port in [1024..65535]'],
  [{ listen_ports: ['8080'] }, 'listen_ports[0] must be a port number or [start,end] range'],
  [
    { listen_ports: [[3001, 3000]] },
    'listen_ports[0] range must be integer ports with 1024 <= start <= end <= 65535',
  ],
  [
    { external_roots: [{ id: 'Data', default: '/x', access: 'rw' }] },
    'external_roots[0].id must match /^[a-z0-9_]+$/, got "Data"',
  ],
  [
    { external_roots: [{ id: 'data', access: 'rw' }] },
    'external_roots[0] must have at least one of env or default — install needs a path to resolve',
  ],
  [
    { external_roots: [{ id: 'data', default: '/x', access: 'rw' }] },
    "external_roots[] requires the 'host.fs.external' capability to be declared in capabilities[]",
  ],
  [
    { webview_config: { partition_id: 'ab' } },
    'webview_config.partition_id must match /^[A-Za-z0-9._-]{3,64}$/, got "ab"',
  ],
  [
    { webview_config: { partition_id: 'work', agent_allowlist: ['*', 'example.com'] } },
    "webview_config.agent_allowlist[0] '*' is only allowed as a single-element wildcard (mixing '*' with hostnames is ambiguous)",
  ],
  [
    {
      webview_config: { partition_id: 'work', agent_allowlist: ['*.example.com'] },
      ...withCapability('host.embedded_webview', 'system:wake'),
    },
    "webview_config conflicts with 'system:wake' capability — Phase 1 forbids combining embedded_webview with wake-class capabilities (CONTEXT.md pit #12). Drop the wake cap or remove webview_config.",
  ],
  [{ sharing: {} }, 'sharing.share_mode must be a string, got undefined'],
  [
    { sharing: { share_mode: 'collab-shared', capabilities: { rpc_methods: [] } } },
    "sharing.capabilities.rpc_methods must not be empty — declare share_mode='static-readonly' instead of an empty whitelist",
  ],
  [
    { sharing: { share_mode: 'collab', capabilities: { rpc_methods: ['constructor'] } } },
    'sharing.capabilities.rpc_methods[0] "constructor" is not a supported SDK method — must be one of [loadData|mutateState|storage.get|storage.list|storage.remove|storage.set]',
  ],
  [
    {
      sharing: { share_mode: 'collab', capabilities: { http_serve_globs: ['a/**', 'b/../../c'] } },
    },
    "sharing.capabilities.http_serve_globs[1] must be a non-empty glob pattern with no leading '/' or '..' traversal, got \"b/../../c\"",
  ],
  [{ shared_libs: ['', lib] }, 'shared_libs[0] string entry must be a non-empty curated lib id'],
  [
    { shared_libs: [lib, { ...lib, cdn: 'http://cdn.example/kit.js' }] },
    'shared_libs[1].cdn must start with https:// (no http:// or file://), got "http://cdn.example/kit.js"',
  ],
  [
    { shared_libs: [{ ...lib, integrity: undefined }] },
    "shared_libs[0].integrity is required: a Subresource Integrity digest of the form 'sha(256|384|512)-<base64>'. Generate with: curl <cdn> | openssl dgst -sha384 -binary | openssl base64 -A",
  ],
  [{ entries: [] }, 'entries[] must not be empty'],
  [
    { entries: [{ path: 'a//b', sha256: hash, size: 1 }] },
    'entries[0].path must be a POSIX relative path with no traversal, got "a//b"',
  ],
  [
    { entries: [{ path: 'a', sha256: 'A'.repeat(64), size: 1 }] },
    `entries[0].sha256 must be 64 lowercase hex chars, got "${'A'.repeat(64)}"`,
  ],
  [
    { entries: [...manifest.entries, manifest.entries[0]] },
    'entries[] contains duplicate path "index.html"',
  ],
  [
    { runtimes: [{ kind: 'ruby', version: '3' }] },
    'runtimes[0].kind must be one of [node|python], got "ruby"',
  ],
  [
    withCapability('host.process.spawn'),
    'host.process.* capability declared but binaries[] is missing — apps must declare which binaries they spawn (manifest is dead-on-arrival without it). Add binaries:[{name,source,...}] entries. Note: host.process.stream is exempt (PR-D1+ task-driven semantics).',
  ],
  [withCapability('host.process.stream'), undefined],
  [spawning({ source: 'managed_tool', tool: 'ffmpeg' }), undefined],
  [
    spawning({ source: 'managed_tool', tool: 'ffmpeg', path: '' }),
    'binaries[0] (source=managed_tool) must NOT declare path / download_url / sha256 / runtime',
  ],
  [
    spawning({ name: 'rm -rf', source: 'system' }),
    'binaries[0].name must not contain whitespace, path separators, or shell metacharacters, got "rm -rf"',
  ],
  [
    spawning({ source: 'managed_runtime', runtime: 'python' }),
    'binaries[0] (source=managed_runtime) references runtime "python" which is not declared in this manifest\'s runtimes[]. Declare runtimes:[{kind:"python",version:\'>=...\'}] or change the source.',
  ],
  [
    spawning({ source: 'sidecar', path: 'bin/tool' }),
    'binaries[0] (source=sidecar) declares path "bin/tool" which is not present in entries[] — sidecar binaries must be packed into the .kivo file. Add the file to entries[] or change the source.',
  ],
  [
    {
      ...spawning({ source: 'sidecar', path: 'logs/tool' }),
      entries: [...manifest.entries, { path: 'logs/tool', sha256: hash, size: 1 }],
    },
    'binaries[0] (source=sidecar) path "logs/tool" sits inside V2_RUNTIME_STRIPPED_PATHS — that subtree is stripped at .kivo export and the binary will not survive packing. Move the file outside logs/ / partition/ / runtime/ / lifecycle.jsonl etc.',
  ],
  [
    { env_policy: 'isolated', env_whitelist: ['PATH', 'PATH'] },
    'env_whitelist[1] "PATH" duplicates an earlier entry',
  ],
  [
    { env_policy: 'inherit', env_whitelist: [] },
    "env_policy=inherit must NOT declare env_whitelist[] (the whitelist is meaningless when inheriting all env). Switch env_policy to 'isolated' if you want filtering.",
  ],
  [
    { process_lifecycle: { ready_condition: { timeout_ms: 500 } } },
    'process_lifecycle.ready_condition must declare at least one of stdout_regex or port_check (timeout_ms alone is meaningless — drop the ready_condition block instead).',
  ],
  [
    { process_lifecycle: {} },
    'process_lifecycle.ready_condition is only meaningful when host.process.daemon (or legacy host.process.stream) is declared in capabilities[] — drop the block or declare the cap.',
  ],
  [{ trust_level: 7, exports: 'anything' }, undefined],
];

test('an invalid manifest is rejected with the field and how to fix it', () => {
  for (const [change, message] of manifestRefusals) {
    const changed = JSON.parse(JSON.stringify({ ...manifest, ...change }));
    let refusal: string | undefined;
    try {
      validateManifestV2(changed);
    } catch (error) {
      refusal = (error as Error).message;
    }
    expect(refusal, JSON.stringify(change)).toBe(message);
  }
});

const handlers = (change: object) =>
  JSON.stringify({ format_version: 2, tools: [{ tool_name: 'a' }], ...change });

const fileRefusals: [path: string, content: string | undefined, problems: string[]][] = [
  ['manifest.json', undefined, ['manifest.json missing']],
  ['manifest.json', '[]', ['manifest.json must be an object']],
  [
    'manifest.json',
    '{"schema_version":3}',
    ['manifest.json must declare schema_version=2 (v2 ZIP) or format_version=1 (v1 install)'],
  ],
  [
    'index.html',
    undefined,
    ['entry HTML not found: index.html', 'entries[0] file not found in package: index.html'],
  ],
  ['notes.txt', 'x', ['package file not declared in manifest.entries[]: notes.txt']],
  ['dna.json', '{}', []],
  [
    'manifest.json',
    JSON.stringify({
      ...manifest,
      capabilities: ['ui', 'constructor'],
      shared_libs: ['dayjs', 'left-pad'],
    }),
    [
      'capabilities[1] "constructor" is not a capability and has no effect',
      '"left-pad" is not a library that ships with the desktop',
    ],
  ],
];

test('an invalid file is named, and every invalid manifest field is reported', () => {
  for (const [path, content, messages] of fileRefusals) {
    const problems = findProblems(change(path, content));
    expect(
      problems.map((problem) => problem.message),
      path,
    ).toEqual(messages);
  }
  const [grown] = findProblems(change('app.js', 'é'));
  expect(grown?.message).toMatch(/^entries\[2\] size mismatch: .* actual 2$/);
  expect(findManifestProblems({ ...manifest, id: 7, listen_ports: {}, env_whitelist: [] })).toEqual(
    [
      'id must be a non-empty string',
      'listen_ports must be an array if present',
      'env_whitelist declared without env_policy — declare env_policy=isolated to make the whitelist meaningful, or drop the whitelist.',
    ],
  );
});

const handlerRefusals: [
  content: string,
  problems: [field: string | undefined, message: string][],
][] = [
  [handlers({}), []],
  ['{"tools":[]}', [['format_version', 'must be 1 or 2']]],
  [
    handlers({ format_version: 1, tools: [{ tool_name: 'a' }, null, []] }),
    [
      ['tools[0].handler', 'must be non-empty string'],
      ['tools[1]', 'must be object'],
      ['tools[2].tool_name', 'must be non-empty string'],
      ['tools[2].handler', 'must be non-empty string'],
    ],
  ],
  [
    handlers({ tools: [{ tool_name: 'a' }, { tool_name: 'a' }] }),
    [['tools', 'duplicate tool_name in handlers.tools']],
  ],
  [
    handlers({
      wake: { triggers: [{ type: 'daily', intervalSec: 0.5 }], events: {} },
      lifecycle: { onUpgrade: '../evil.js', restore: 'all' },
      outputContract: [{ type: 'fs.write' }],
      recoveryBehavior: [],
    }),
    [
      ['wake.events', 'must be array when present'],
      ['wake.triggers[0].type', 'must be schedule, file_change, or notification'],
      ['wake.triggers[0].intervalSec', 'must be integer ≥ 1'],
      ['lifecycle.onUpgrade', 'must be relative path of a .js module in the app'],
      ['lifecycle.restore', 'must be none or snapshot'],
      ['outputContract[0]', 'fs.write requires grantRef or scopeRef'],
      ['recoveryBehavior', 'must be object when present'],
    ],
  ],
];

test('an invalid handlers file is explained field by field', () => {
  for (const [content, wanted] of handlerRefusals) {
    const problems = findCompanionProblems({ files: change('handlers.json', content) }).map(
      (problem) => [problem.field, problem.message],
    );
    expect(problems, content).toEqual(wanted);
  }
});

function change(path: string, content: string | undefined): Map<string, PackageBlob> {
  const changed = new Map(files);
  changed.delete(path);
  if (content !== undefined)
    changed.set(path, toPackageBlob(path, new TextEncoder().encode(content)));
  return changed;
}
