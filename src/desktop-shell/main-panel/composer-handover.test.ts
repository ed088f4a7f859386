import { expect, test, vi } from 'vitest';
import { MemoryStorage } from '../../../testing/memory-storage.ts';
import { useChatStore } from '../../store/chat/chat-store.ts';
import { withMainChatInput } from '../../store/chat/main-chat-input.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { moveComposerInputWithSelection } from './composer-handover.ts';

test('a message of the main chat is sent whole when the user opens an app during its upload', () => {
  const storage = new MemoryStorage();
  vi.stubGlobal('localStorage', storage);
  const stop = moveComposerInputWithSelection();
  const { setInputText } = useChatStore.getState();
  const draft = () => useChatStore.getState().inputText;
  const select = (selectedAppId: string | null) => useUIStore.setState({ selectedAppId });
  setInputText('Analyse this file');
  select('app.timer');
  expect([...storage.values()]).toEqual(['Analyse this file']);
  setInputText('Make it round');
  const sent: string[] = [];
  withMainChatInput(() => {
    sent.push(draft());
    setInputText('');
  });
  expect([sent, draft()]).toEqual([['Analyse this file'], 'Make it round']);
  expect([...storage.values()]).toEqual([]);
  select(null);
  expect(draft()).toBe('');
  stop();
  vi.unstubAllGlobals();
});

test('the draft of a conversation that was left outlasts a restart', async () => {
  vi.stubGlobal('localStorage', new MemoryStorage());
  const start = async () => {
    vi.resetModules();
    return (await import('../../store/chat/chat-store.ts')).useChatStore.getState;
  };
  const before = await start();
  before().setInputText('Half a thought');
  before().switchAppInput('session-1', 'session-2');
  const after = await start();
  after().switchAppInput('session-2', 'session-1');
  expect(after().inputText).toBe('Half a thought');
  // From here on, it is the shown draft: once sent, it must not come back.
  after().setInputText('');
  const later = await start();
  later().switchAppInput('session-2', 'session-1');
  expect(later().inputText).toBe('');
  vi.unstubAllGlobals();
});
