import { afterEach, expect, test, vi } from 'vitest';
import type { InstallConsentRequest } from '../../../contracts/ipc/package-transfer.ts';
import { MemoryStorage } from '../../../testing/memory-storage.ts';

afterEach(() => void vi.unstubAllGlobals());

test('installs that ask at the same time are each answered by the user', async () => {
  const replies: [string, boolean][] = [];
  const onInstallConsentRequest = vi.fn<(ask: (request: InstallConsentRequest) => void) => void>();
  vi.stubGlobal('localStorage', new MemoryStorage());
  vi.stubGlobal('desktopAPI', {
    onInstallConsentRequest,
    installConsentReply: async (...reply: [string, boolean]) => void replies.push(reply),
  });
  const { useUIStore } = await import('../../store/ui/ui-store.ts');
  const { useInstallDialogs } = await import('./install-dialogs.ts');
  const { followConsentRequests } = await import('./consent-requests.ts');
  followConsentRequests();

  const [ask] = onInstallConsentRequest.mock.lastCall ?? [];
  for (const name of ['notes', 'timer']) {
    const app = { requestId: name, appId: name, appName: name, appVersion: '1.0.0' };
    const needsConsent = name === 'notes';
    ask?.({ ...app, source: 'marketplace', ...(needsConsent && { capabilities: [] }), mcp: {} });
  }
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
