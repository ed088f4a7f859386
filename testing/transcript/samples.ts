import type { TranscriptStore } from '../../sdk-iframe/page/transcript/store/transcript-store.ts';
import { streamedText, toolCall } from './agent-messages.ts';

const steps = [
  { label: '理解需求', state: 'done' },
  { label: '代码实现', state: 'active' },
  { label: '自测' },
];
const done = {
  appName: '番茄钟',
  features: ['index.html 主界面', '开始暂停重置', '运行 npm test'],
};

const cards: [string, Record<string, unknown>][] = [
  ['kickoff', { understanding: '一个带统计的番茄钟。', openQuestion: '需要提示音吗？' }],
  ['progress', {}],
  ['wireframe', {}],
  ['chat', { text: 'install 失败了，日志里写着 token: abc123' }],
  ['error', {}],
  ['stuck', { retryPrompt: ' 做一个番茄钟 ' }],
  ['headsup', { summary: '先把计时做好。', upcomingQuestion: '统计按天还是按周？' }],
  ['fallback', { steps }],
  ['context', { target: '开始按钮' }],
  [
    'credential',
    { provider: '日历', reason: '用来同步专注时间。', scope: ['读取日程', '新建日程'] },
  ],
  ['resume', { stoppedAt: '自测', preserved: ['需求', '页面'], needsAction: '确认配色' }],
  ['done', done],
  [
    'plan',
    {
      planId: 'plan-1',
      summary: '分两步完成。',
      steps: ['搭好页面', '接上统计'],
      capabilityPlan: { manifestCapabilities: ['storage', 'notification'] },
    },
  ],
  [
    'ask',
    {
      id: 'written-by-the-model',
      title: '用哪种配色？',
      rationale: '之后也可以再改。',
      autoContinueIn: 42,
      options: [
        { id: 'warm', label: '暖色', prompt: '用暖色', recommended: true },
        { label: '你来定', letme: true },
        { label: '我想自己说', focusInput: true },
        { label: '第四个不显示' },
      ],
    },
  ],
  [
    'ask',
    {
      variant: 'create-confirm',
      hideHeader: true,
      title: '现在开始创建吗？',
      options: [
        { label: '开始创建', primary: true, center: true },
        { label: '再补充一下', center: true },
      ],
    },
  ],
  [
    'pending',
    { items: [{ text: '加一个深色模式' }, { id: 'b', text: '改成 30 分钟', semantic: 'urgent' }] },
  ],
  ['mystery', {}],
  ['fallback', { id: 'malformed', steps: [null] }],
];

export function addSamples(store: TranscriptStore): void {
  store.beginRun('run-1');
  store.addUserMessage('做一个番茄钟，要能统计今天完成了几次。', {
    attachedFiles: ['sketch.png'],
    selectedElements: [{ label: '开始按钮', selector: '#start' }],
  });
  for (const message of [
    ...streamedText('好的，我先看看现有的文件。'),
    ...toolCall('TodoWrite', {}, 'ok'),
    ...toolCall('Grep', {}, 'ok'),
    ...toolCall('Read', { file_path: 'index.html' }, 'ok'),
    ...toolCall('Write', { file_path: 'app.js', content: 'a\nb\nc' }, 'created'),
    ...toolCall('Edit', { file_path: 'index.html', old_string: 'a', new_string: 'b' }, 'ok'),
    ...toolCall('Bash', { command: '$KIVOSTRELL_CLI validate' }, 'missing icon', true),
    ...toolCall('worker_tool', { title: '⚠️ 没有返回结果' }, 'none', true),
  ]) {
    store.ingest(message);
  }
  store.addChoiceTag({ text: '暖色' });
  store.addAssistantMessage('# 使用说明\n- 点开始\n- 点暂停', { source: 'cli' });
  store.ingest(toolCall('Deploy', {})[0]);
  store.addSystemMessage('已插到队首，做完当前这步就处理。');
  store.addSystemMessage('连接不稳定，正在重试。', 'warning');
  store.addSystemMessage('这次没能继续，你可以再试一次。', 'error');
  for (const [index, [type, payload]] of cards.entries()) {
    store.addCard(type, payload, { id: `${type}-${index}` });
  }
  store.beginRun('run-2');
  store.addCard('done', done);
  store.addAssistantMessage('...', { source: 'typing_indicator' });
}
