import { expect, test, vi } from 'vitest';

test('a start keeps the files of messages that still have to be sent', async () => {
  const said = (id: string, fields: object) => ({ id, role: 'user', content: id, ...fields });
  const file = (path: string) => said(path, { attachment: { name: path, size: 1, path } });
  const chat = [
    file('/answered'),
    said('Hi', {}),
    file('/waiting'),
    said('Look', { awaitsModel: true }),
  ];
  const stored: Record<string, unknown> = {
    'kivostrell-chat-messages': { 'edit:app.a:kivoagent-1': chat },
    'kivo-sdk-active-create-session-v1': {
      appId: 'app.b',
      prompt: 'Like this',
      attachments: [{ path: '/sketch', name: 'sketch' }],
      startedAt: Date.now(),
      updatedAt: Date.now(),
    },
    'kivoagent-work': { queue: [{ message: 'Read /queued', agentId: 'kivoagent-1' }], state: {} },
  };
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => (key in stored ? JSON.stringify(stored[key]) : null),
    setItem: () => {},
    removeItem: () => {},
  });
  const kivoagentRemoveOldUploads = vi.fn(async () => {});
  vi.stubGlobal('desktopAPI', { kivoagentRemoveOldUploads });
  vi.stubGlobal('addEventListener', () => {});
  vi.stubGlobal('__KIVOSTRELL_MAIN_CHAT_INLINE__', true);
  const { restoreChats } = await import('./start-bridge.ts');
  restoreChats();
  expect(kivoagentRemoveOldUploads).toHaveBeenCalledExactlyOnceWith(
    '/waiting\n/sketch\nRead /queued',
  );
});
