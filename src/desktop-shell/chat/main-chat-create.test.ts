import { expect, test } from 'vitest';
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
  ];
  for (const [text, target, isFollowup] of cases) {
    expect(shouldRouteMainChatToAuthoringFollowup(text, target), text).toBe(isFollowup);
  }
});
