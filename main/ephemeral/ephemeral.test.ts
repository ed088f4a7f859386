import { readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { PermissionRequest, RequestFilter } from '@kivostrell/desktop-runtime/interface';
import { beforeEach, expect, test, vi } from 'vitest';
import { readFiles, writeFiles } from '../../testing/sample-package.ts';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { getStagingBase } from '../app-home/staging-mounts.ts';
import { setDesktop } from '../core/desktop.ts';
import { getUserDataDir } from '../core/paths.ts';
import {
  DestroyCoordinator,
  type DestroyHooks,
  type DestroyOptions,
  registerWcvExternalDestroyListener,
} from './destroy-coordinator.ts';
import { removeOrphanSessions } from './orphan-sessions.ts';
import { createEphemeralPartition, derivePartitionId } from './partitions.ts';
import type { EphemeralRunContext } from './run-context.ts';
import { SandboxPolicy } from './sandbox-policy.ts';
import * as targets from './target-registry.ts';

beforeEach(async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  await useTemporaryUserData();
});

const hookNames = [
  'stopAsyncSources',
  'destroyWebContentsView',
  'closeSessionHandles',
  'clearPartitionStorage',
  'archivePromotedObservability',
  'unmountAndRemoveStaging',
  'releaseLocks',
];

function openTarget(hooks: Partial<DestroyHooks> = {}, options?: Partial<DestroyOptions>) {
  const root = join(getStagingBase(), 's1');
  const ids = { sessionId: 's1', viewId: 'v1', logicalAppId: 'app', partitionId: 'ephemeral:s1' };
  const context = {
    ...ids,
    observabilityRoot: root,
    lifecycleState: 'active',
  } as EphemeralRunContext;
  targets.register({ context });
  const calls: string[] = [];
  const recording = Object.fromEntries(hookNames.map((name) => [name, () => calls.push(name)]));
  const coordinator = new DestroyCoordinator({ ...recording, ...hooks } as DestroyHooks, options);
  return { context, coordinator, calls, root };
}

test.each(['', '.', '..', '../etc', 'a:b', 'a b'])('%j is no session id', (id) => {
  expect(() => derivePartitionId(id)).toThrow('[partition-factory]');
});

test('a derived policy opens only what it names, and leaves its origin unchanged', () => {
  const hard = SandboxPolicy.ephemeralHard('s1');
  const wide = hard
    .withNetworkOrigins(['https://api.example'])
    .withUrlPrefixes(['https://cdn.example', 'https://files.example/lib/', 'nonsense'])
    .withPermissionAllowlist(['camera', 'clipboard-read']);
  const open = ['https://api.example/a', 'https://cdn.example/a', 'https://files.example/lib/a'];
  const closed = [
    'https://api.example:444/',
    'https://cdn.example.evil.org/',
    'https://files.example/other',
    'about:srcdoc',
  ];
  const granted = (policy: SandboxPolicy) => {
    let allows: RequestFilter;
    let permits: (ask: PermissionRequest) => unknown;
    policy.applyTo({
      filterRequests: (filter) => (allows = filter),
      handlePermissions: (handler) => (permits = handler),
    });
    return [
      ...['blob:x', ...open, ...closed].filter((url) => allows({ method: 'GET', url })),
      ...['camera', 'clipboard-read'].filter((permission) =>
        permits({ permission } as PermissionRequest),
      ),
    ];
  };
  expect(granted(wide)).toEqual(['blob:x', ...open, 'clipboard-read']);
  expect(granted(hard)).toEqual(['blob:x']);
});

test('a teardown hides its target, waits for running work, and runs each step once', async () => {
  const { context, coordinator, calls, root } = openTarget({}, { drainTimeoutMs: 60_000 });
  expect(() => targets.register({ context: { ...context, viewId: 'v2' } })).toThrow(
    'TARGET_EXISTS',
  );
  targets.enterInFlight('v1');
  const [first, second] = [
    coordinator.destroy(context, 'promoted'),
    coordinator.destroy(context, 'aborted'),
  ];
  expect([targets.enterInFlight('v1'), targets.findByLegacyAppId('app')]).toEqual([false, null]);
  await vi.waitFor(() => expect(readFiles(root)['session/closing.json']).toContain('promoted'));
  expect(calls).toEqual([]);
  targets.leaveInFlight('v1');

  expect(await first).toMatchObject({ terminalState: 'destroyed', drainForceKilled: 0 });
  expect(await second).toBe(await first);
  expect(await coordinator.destroy(context, 'timeout')).toMatchObject({
    reason: 'promoted',
    stepsCompleted: [],
  });
  expect(calls).toEqual(hookNames);
  expect(targets.listActiveViewIds()).toEqual([]);
});

test('a session is used again only if nothing is left in it', async () => {
  const session = (name: string) => ({ name, handlePermissions() {}, filterRequests() {} });
  setDesktop({ session } as never);
  const names: unknown[] = [];
  for (const clearPartitionStorage of [
    () => {},
    () => Promise.reject(new Error('busy')),
    () => {},
  ]) {
    names.push(createEphemeralPartition('s1').__session);
    const { context, coordinator } = openTarget({ clearPartitionStorage });
    await coordinator.destroy(context, 'user_cancelled');
  }
  expect(names[1]).toBe(names[0]);
  expect(names[2]).not.toBe(names[1]);
  setDesktop(undefined);
});

test('failed and hanging steps stop nothing, except that unarchived logs are kept', async () => {
  const { context, coordinator, calls } = openTarget(
    {
      closeSessionHandles: () => new Promise(() => {}),
      archivePromotedObservability: () => Promise.reject(new Error('busy')),
    },
    { drainTimeoutMs: 20, closeHandlesTimeoutMs: 20 },
  );
  writeFileSync(getStagingBase(), 'a file, so that no journal can be written');
  targets.enterInFlight('v1');
  const journal = await coordinator.destroy(context, 'promoted');
  expect(journal).toMatchObject({ terminalState: 'destroy_failed', drainForceKilled: 1 });
  expect(Object.keys(journal.errors)).toEqual(['mark', 'closeHandles', 'archive', 'finalize']);
  expect(calls.slice(-2)).toEqual(['clearPartitionStorage', 'releaseLocks']);
});

test('a page that is destroyed from outside takes its target along', async () => {
  const { context, coordinator, calls } = openTarget();
  const page = { once: (_: string, listener: () => void) => queueMicrotask(listener) };
  registerWcvExternalDestroyListener(page as never, context, coordinator);
  await vi.waitUntil(() => context.lifecycleState === 'destroyed');
  expect(context.closeReason).toBe('crash_recovery');
  expect(calls).not.toContain('archivePromotedObservability');
});

test('the start removes leftover sessions, and first archives a promoted one', async () => {
  writeFiles(getStagingBase(), {
    'crashed/index.html': '',
    'done/session/finalize.json': '{"reason":"promoted","terminalState":"destroyed"}',
    'cut-off/session/closing.json': '{"reason":"promoted"}',
    'failed/session/finalize.json':
      '{"reason":"promoted","terminalState":"destroy_failed","errors":{"archive":"busy"}}',
  });
  await removeOrphanSessions();
  expect(readdirSync(getStagingBase())).toEqual([]);
  expect(readdirSync(join(getUserDataDir(), 'diagnostics'))).toEqual(['cut-off', 'failed']);
});
