import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { PackageTool } from '../../contracts/install/records.ts';
import type { ShadowRegistryEntry } from '../../contracts/ipc/apps-index.ts';
import { forgetInstalledApps } from '../../testing/sample-package.ts';
import { callAsShell } from '../../testing/shell-caller.ts';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { loadRegistry, start } from './entry.ts';
import {
  closeAppIndex,
  loadAllAppIndex,
  removeAppIndex,
  upsertAppIndex,
} from './index-database.ts';
import {
  removeShadowEntry,
  type ShadowEvent,
  setProcessState,
  subscribe,
  upsertShadowEntry,
} from './shadow-registry.ts';

beforeEach(async () => {
  await useTemporaryUserData();
  onTestFinished(forgetInstalledApps);
});

const tool = (tool_name: string, fields: Partial<PackageTool> = {}): PackageTool => ({
  tool_name,
  description: '',
  input_schema: { type: 'object' },
  version: '1.0.0',
  ...fields,
});

const app = (...tools: PackageTool[]): ShadowRegistryEntry => ({
  app_id: 'app.local.notes',
  app_version: '1.0.0',
  name: 'Notes',
  description: '',
  runtime_version: 'node@20',
  registry_rev: 1,
  process_state: 'not_spawned',
  install_dir: '/apps/notes',
  tools,
});

test('the index replaces an app whole or not at all, and fills the registry at start-up', async () => {
  upsertAppIndex(app(tool('old')));
  const current = app(tool('z'), tool('a'));
  upsertAppIndex(current);
  expect(() => upsertAppIndex({ ...app(tool('x'), tool('x')), app_version: '2.0.0' })).toThrow();
  closeAppIndex();

  start();
  loadRegistry()('will-quit');
  const { app_id, tools } = current;
  expect(await callAsShell('mcp:apps:get', { app_id })).toEqual(current);
  expect(await callAsShell('mcp:apps:list')).toMatchObject({ v: 1, apps: [{ app_id }] });
  expect(await callAsShell('mcp:apps:get_tools', { app_id })).toMatchObject({ tools });
  expect(await callAsShell('mcp:apps:get_tools', {})).toEqual({ error: 'E_APP_NOT_FOUND' });
  expect([removeAppIndex(app_id), removeAppIndex(app_id), loadAllAppIndex()]).toEqual([
    true,
    false,
    [],
  ]);
});

test('the registry announces real changes only, also after a listener has thrown', () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const events: ShadowEvent[] = [];
  onTestFinished(subscribe(() => JSON.parse('')));
  onTestFinished(subscribe((event) => events.push(event)));
  const { app_id } = app();

  upsertShadowEntry(app(tool('a'), tool('b')));
  upsertShadowEntry({ ...app(tool('a', { description: 'new' }), tool('b')), app_version: '2' });
  upsertShadowEntry(app(tool('c'), tool('b', { input_schema: {} })));
  setProcessState(app_id, 'not_spawned');
  setProcessState(app_id, 'running');
  removeShadowEntry(app_id);
  removeShadowEntry(app_id);

  const diff = [
    { kind: 'added', tool_name: 'c' },
    { kind: 'updated', tool_name: 'b' },
    { kind: 'removed', tool_name: 'a' },
  ];
  expect(events).toMatchObject([
    { kind: 'installed' },
    { kind: 'tools_changed', diff },
    { kind: 'state_changed', state: 'running' },
    { kind: 'uninstalled', app_id },
  ]);
});
