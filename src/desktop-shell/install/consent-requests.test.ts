import { afterEach, expect, test, vi } from 'vitest';
import type { InstallConsentRequest } from '../../../contracts/ipc/package-transfer.ts';
import { MemoryStorage } from '../../../testing/memory-storage.ts';

afterEach(() => void vi.unstubAllGlobals());

test('installs that ask at the same time, or before the page loaded, are each answered once by the user', async () => {
  const replies: [string, boolean][] = [];
  const onInstallConsentRequest = vi.fn<(ask: (request: InstallConsentRequest) => void) => void>();
  vi.stubGlobal('localStorage', new MemoryStorage());
  const requestOf = (name: string): InstallConsentRequest => ({
    ...{ requestId: name, appId: name, appName: name, appVersion: '1.0.0', source: 'marketplace' },
    ...(name === 'notes' && { capabilities: [] }),
    mcp: {},
  });
  vi.stubGlobal('desktopAPI', {
    onInstallConsentRequest,
    installConsentPending: async () => [requestOf('notes')],
    installConsentReply: async (...reply: [string, boolean]) => void replies.push(reply),
  });
  const { useUIStore } = await import('../../store/ui/ui-store.ts');
  const { useInstallDialogs } = await import('./install-dialogs.ts');
  const { followConsentRequests } = await import('./consent-requests.ts');
  followConsentRequests();

  const [ask] = onInstallConsentRequest.mock.lastCall ?? [];
  await vi.waitUntil(() => useUIStore.getState().pendingCapabilityConsent);
  for (const name of ['notes', 'timer']) ask?.(requestOf(name));
  const consent = await vi.waitUntil(() => useUIStore.getState().pendingCapabilityConsent);
  expect(consent).toMatchObject({ appName: 'notes', mcp: {} });
  expect(useInstallDialogs.getState().mcp).toBeUndefined();
  useUIStore.setState({ pendingCapabilityConsent: null });
  consent.resolve({ approved: true, grants: [] });
  const tools = await vi.waitUntil(() => useInstallDialogs.getState().mcp);
  expect(tools.appName).toBe('timer');
  tools.onComplete(false);
  await vi.waitUntil(() => replies.length === 2);
  expect(replies).toEqual([
    ['notes', true],
    ['timer', false],
  ]);
});
