import { expect, test } from 'vitest';
import { CAPABILITY_OF_PERMISSION } from '../../../contracts/browser/permissions.ts';
import { declaredPermissions, permissionRows } from './permission-rules.ts';

test("the agent's rows depend on what the manifest declares", () => {
  const legacy = 'kivoagent_invoke prompt on';
  const cases: [fields: object, rows: string[]][] = [
    [{}, ['app_agent_chat noAgent off', legacy]],
    [{ skill: ' ' }, ['app_agent_chat noAgent off', legacy]],
    [{ skill: 'Use it' }, ['app_agent_chat noAgent off', legacy]],
    // The user has let the app run programs, and must be able to withdraw that.
    [{ agent: { enabled: true } }, ['app_agent_chat manual on', legacy]],
  ];
  const stored = ['app_agent_chat', 'kivoagent_invoke'].map(
    (capability) => ({ appId: 'a', capability, granted: true, source: 'stored' }) as const,
  );
  for (const [fields, expected] of cases) {
    const rows = permissionRows(stored, { id: 'a', name: 'A', ...fields }).map(
      ({ capability, tier, origin, isGranted }, index) =>
        `${capability} ${index === 0 ? origin : tier} ${isGranted ? 'on' : 'off'}`,
    );
    expect(rows, JSON.stringify(fields)).toEqual(expected);
  }
  const hiddenAgent = { agent: { enabled: true, visible: false } };
  expect(
    declaredPermissions({
      id: 'a',
      name: 'A',
      capabilities: ['kivoagent_invoke', 'storage', 'timer', 'host:tray', 'no such', 'midi'],
      v2_permissions: ['midi', 'camera'],
      ...hiddenAgent,
    }),
  ).toEqual([
    { capability: 'app_agent_chat', defaultGranted: false },
    'kivoagent_invoke',
    'storage',
    'midi',
    'camera',
  ]);
});

test('every permission that the tabs of a browser can get has a kind', () => {
  const entries = [...new Set(Object.values(CAPABILITY_OF_PERMISSION))].map(
    (capability) =>
      ({ appId: 'a', capability, granted: true, source: 'manifest-default' }) as const,
  );
  const rows = permissionRows(entries, { id: 'a', name: 'A' });
  expect(rows).toHaveLength(entries.length);
  expect(rows.filter(({ tier }) => tier === 'unknown')).toEqual([]);
});
