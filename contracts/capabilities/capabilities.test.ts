import { expect, test } from 'vitest';
import type { ActionDefinition } from '../app-bridge/action.ts';
import { BRIDGE_ACTIONS } from '../app-bridge/actions.ts';
import { findActionPolicy } from '../app-bridge/capability-gateway.ts';
import { resolveLocalizedString } from '../locales.ts';
import { resolveCapabilityGrantState } from './grants.ts';
import { resolveCapability } from './registry.ts';
import { CAPABILITY_TIERS, getCapabilityTier } from './tiers.ts';
import { canBeSwitchedOff } from './user-decisions.ts';

test('every capability says in plain words what it allows, or a consent dialog would omit it', () => {
  const isSilent = (name: string) =>
    (['en', 'zh'] as const).some((locale) => !resolveCapability(name, locale).description);
  expect(Object.keys(CAPABILITY_TIERS).filter(isSilent)).toEqual([]);
});

test('the user can switch off every capability that an available action requires', () => {
  const actions: [string, ActionDefinition][] = Object.entries(BRIDGE_ACTIONS);
  const required = actions
    .filter(([, { description }]) => description !== 'Not available.')
    .flatMap(([name, { needs = [] }]) => [...needs, ...(findActionPolicy(name)?.anyOf ?? [])]);
  expect(required).toContain('storage');
  expect(required.filter((capability) => !canBeSwitchedOff(capability))).toEqual([]);
});

test('a prototype property name is not a capability', () => {
  for (const name of ['constructor', '__proto__', 'toString']) {
    expect([
      getCapabilityTier(name),
      resolveCapability(name).title,
      resolveCapabilityGrantState({ app: {} }, name, name),
      resolveCapabilityGrantState({ app: {} }, 'app', name),
    ]).toEqual([undefined, name, 'prompt', 'prompt']);
  }
});

test('a stored grant decides, a missing one prompts', () => {
  const grants = { app: { camera: { allowed: true }, usb: { allowed: false } } };
  const states = ['camera', 'usb', 'serial'].map((capability) =>
    resolveCapabilityGrantState(grants, 'app', capability),
  );
  expect(states).toEqual(['granted', 'denied', 'prompt']);
});

test('a localized text falls back to an available language', () => {
  const cases: [unknown, string][] = [
    ['plain', 'plain'],
    [{ en: 'Notes', 'zh-CN': '笔记' }, '笔记'],
    [{ en: 'Notes', 'zh-CN': '' }, 'Notes'],
    [{ fr: 'Notes' }, 'Notes'],
    [null, ''],
  ];
  for (const [value, text] of cases) expect(resolveLocalizedString(value, 'zh-CN')).toBe(text);
});
