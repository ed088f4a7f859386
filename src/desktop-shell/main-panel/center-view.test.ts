import { expect, test } from 'vitest';
import { emptyPrompt, type KivoAppEntry } from '../../store/apps/app-entry.ts';
import type { PendingApp } from '../../store/apps/pending-slice.ts';
import { chooseCenterView } from './center-view.ts';

test('pages cover apps, and an app with a page stays on screen while it is updated', () => {
  const nothing = {
    kivoAgentSettingsOpen: false,
    settingsOpen: false,
    marketplaceOpen: false,
    selectedAgentId: null,
  };
  const app = (status: KivoAppEntry['status'], html?: string): KivoAppEntry => ({
    package: { manifest: { id: 'a', name: 'A' }, html, prompt: emptyPrompt() },
    ...{ status, installedAt: '', updatedAt: '' },
  });
  const pending = { app_id: 'a' } as PendingApp;
  const cases: [kind: string, navigation: object, app?: KivoAppEntry, pending?: PendingApp][] = [
    ['model-settings', { kivoAgentSettingsOpen: true, settingsOpen: true }, app('active', 'page')],
    ['app', {}, app('active', 'page'), pending],
    ['draft', {}, app('draft', 'page')],
    ['pending', {}, app('corrupted'), pending],
    ['corrupted', {}, app('corrupted', 'page')],
    ['loading', {}, app('active')],
    ['agent', { selectedAgentId: 'other' }],
    ['chat', {}],
  ];
  for (const [kind, navigation, ...records] of cases) {
    expect(chooseCenterView({ ...nothing, ...navigation }, ...records).kind).toBe(kind);
  }
});
