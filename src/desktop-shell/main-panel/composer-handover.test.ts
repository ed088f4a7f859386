import { expect, test, vi } from 'vitest';
import { useChatStore } from '../../store/chat/chat-store.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { moveComposerInputWithSelection, withMainChatInput } from './composer-handover.ts';

test('a message of the main chat is sent whole when the user opens an app during its upload', () => {
  const removeItem = vi.fn();
  vi.stubGlobal('localStorage', { removeItem, getItem: () => null });
  const stop = moveComposerInputWithSelection();
  const { setInputText } = useChatStore.getState();
  const draft = () => useChatStore.getState().inputText;
  const select = (selectedKivoId: string | null) => useUIStore.setState({ selectedKivoId });
  setInputText('Analyse this file');
  select('app.timer');
  setInputText('Make it round');
  const sent: string[] = [];
  withMainChatInput(() => {
    sent.push(draft());
    setInputText('');
  });
  expect([sent, draft()]).toEqual([['Analyse this file'], 'Make it round']);
  expect(removeItem).toHaveBeenCalledWith('kivostrell-draft');
  select(null);
  expect(draft()).toBe('');
  stop();
  vi.unstubAllGlobals();
});
