import { expect, test, vi } from 'vitest';
import { MAIN_CHAT_APP_ID } from '../../../contracts/engine/vocabulary.ts';
import { runs } from '../../bridge/run-dispatch.ts';
import type { KivoAppEntry } from '../../store/apps/app-entry.ts';
import { useAppStore } from '../../store/apps/app-store.ts';
import { useChatStore } from '../../store/chat/chat-store.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { sendFromMainChat } from './main-chat-create-handoff.ts';
import { shouldRouteMainChatToAuthoringFollowup } from './main-chat-create-intent.ts';
import { parseKivoappSlashCommand } from './main-chat-slash-commands.ts';

test('/kivoapp is only recognised at the very start', () => {
  const cases: [string, string | undefined][] = [
    ['/kivoapp 待办 app', '待办 app'],
    ['/KIVOAPP\n第一行\n第二行 ', '第一行\n第二行'],
    ['/kivoapp', undefined],
    ['/kivoapp \t\n', undefined],
    [' /kivoapp foo', undefined],
    ['see /kivoapp docs', undefined],
    ['/kivoappx foo', undefined],
  ];
  for (const [text, prompt] of cases) {
    expect(parseKivoappSlashCommand(text)?.prompt, text).toBe(prompt);
  }
});

test('a message is a follow-up when it requests a change and names the app', () => {
  const trainer = { appId: 'app.local.app-mp72g3v0', appName: '电话训练器' };
  const cases: [string, object, boolean][] = [
    ['继续', trainer, false],
    ['把按钮改成红色', trainer, false],
    ['现在应用市场有什么问题', trainer, false],
    ['电话训练器很好用', trainer, false],
    ['优化电话训练器的首页布局', trainer, true],
    ['修复 app.local.app-mp72g3v0 预览打不开的问题', {}, true],
    ['修一下上面这个工具的样式', {}, true],
    ['修改一下我的设置', { appName: '我' }, false],
    ['please fix the PhoneSim layout', { appName: 'PhoneSim' }, true],
    ['please fix the layout', { appName: 'PhoneSim' }, false],
    ['Remove the old meeting notes from my Downloads folder', { appName: 'Notes' }, false],
    ['Add a footnote to the Notes', { appName: 'Notes' }, true],
    ['Fix the notes app', { appName: 'Notes' }, true],
    ['修复Notes的布局', { appName: 'Notes' }, true],
  ];
  for (const [text, target, isFollowup] of cases) {
    expect(shouldRouteMainChatToAuthoringFollowup(text, target), text).toBe(isFollowup);
  }
});

test("an answer to the agent's question is no follow-up, whatever it names", async () => {
  const now = Date.now();
  const session = { appId: 'app.timer', prompt: 'x', installedAppId: 'app.timer' };
  const stored = JSON.stringify({
    ...session,
    status: 'delivered',
    startedAt: now,
    updatedAt: now,
  });
  vi.stubGlobal('localStorage', { getItem: () => stored, setItem: () => {}, removeItem: () => {} });
  vi.stubGlobal('window', new EventTarget());
  const app = { package: { manifest: { id: 'app.timer', name: 'Timer' } }, status: 'active' };
  useAppStore.setState({ apps: [app as KivoAppEntry] });
  useUIStore.setState({ locale: 'en' });

  const lastReply = () => useChatStore.getState().getMessages('kivoagent-1').at(-1)?.content;
  const text = 'Change the title of the Timer';
  runs.pauseForUser(MAIN_CHAT_APP_ID);
  await sendFromMainChat(text, 'kivoagent-1');
  expect(lastReply()).toContain('engine IPC is not available');
  runs.resetConversation();
  await sendFromMainChat(text, 'kivoagent-1');
  expect(lastReply()).toContain('Timer');
});
