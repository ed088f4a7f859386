import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { InstalledApps } from './installed-apps.ts';
import { resolveCwd, resolvePermissionMode } from './requests.ts';

const root = mkdtempSync(join(tmpdir(), 'lookups-'));
const draftsRoot = join(root, 'drafts');

test('an installed app is found under either id and in every layout', () => {
  const files = {
    'app.local.app-a1/branch/index.html': 'x',
    'app.local.app-a1/main/index.html': 'x',
    'app.local.app-a1/meta.json': '{"branchBaseAt":"then"}',
    'app.local.demo-app/branch/app.js': 'x',
    'app.local.demo-app/main/index.html': 'x',
    'flat/index.html': '',
    'apps/nested/main/index.html': 'x',
    'created/branch/index.html': 'x',
    'created/branch/.release.json': '{}',
    'imported/branch/index.html': 'x',
    'imported/branch/.release.json': '{"source":"import","version":"1.0.0"}',
  };
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(root, name)), { recursive: true });
    writeFileSync(join(root, name), content);
  }
  const apps = new InstalledApps({ appDataRoot: root, draftsRoot });
  const cases: [string, boolean, string | undefined][] = [
    ['APP-A1', false, 'app.local.app-a1/branch'],
    ['APP-A1', true, 'app.local.app-a1/main'],
    ['Demo App', false, 'app.local.demo-app/main'],
    ['flat', false, 'flat'],
    ['nested', false, 'apps/nested/main'],
    ['apps/../flat', false, undefined],
  ];
  for (const [id, preferMain, folder] of cases) {
    const reference = apps.getInstalledAppReference(id, { preferMain });
    expect(reference?.appDir, id).toBe(folder && join(root, folder));
  }
  expect(apps.getPreviewCandidate('APP-A1')?.appId).toBe('app.local.app-a1');
  expect(apps.getPreviewCandidate('flat')).toBeNull();
  expect(apps.readInstalledBranchBaseAt('APP-A1')).toBe('then');
  const unfinished = ['APP-A1', 'flat', 'imported', 'created', 'gone'].filter((id) =>
    apps.isUnfinished(id),
  );
  expect(unfinished).toEqual(['created', 'gone']);
  expect(['flat', 'gone'].map((id) => apps.verifyInstalledInCurrentClient(id).ok)).toEqual([
    true,
    false,
  ]);
});

test('a request can choose neither a folder in strict mode nor an unknown permission mode', () => {
  const strict = { isStrictAppId: true, draftsRoot };
  expect(resolveCwd(strict, { appId: 'demo' })).toBe(join(draftsRoot, 'demo'));
  expect(() => resolveCwd(strict, { appId: 'demo', cwd: root })).toThrow('cwd is not accepted');
  expect(() => resolveCwd(strict, {})).toThrow('appId is required');

  const mode = (defaultPermissionMode: string, requested: unknown) =>
    resolvePermissionMode({ defaultPermissionMode }, requested);
  expect([mode('', ''), mode('plan', undefined), mode('bad', 'auto')]).toEqual([
    'bypassPermissions',
    'plan',
    'auto',
  ]);
  expect(() => mode('plan', 'root')).toThrow('permissionMode must be one of');
  expect(() => mode('bad', '')).toThrow('SDK_PERMISSION_MODE must be one of');
});
