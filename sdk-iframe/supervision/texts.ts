// What the supervisors push to the agent.

export const REACTIVATION_TEXT = [
  '【内部系统提醒，不是用户消息】',
  '你似乎卡住了。如果遇到困难，请简要说明遇到了什么问题，然后继续执行。',
  '下一步：直接 Edit/Write root index.html；不要运行 deliver，宿主会在本轮结束后自动安装和自测。',
].join('\n');

export const TOOL_REMINDER_HEADING =
  '【内部系统提醒，不是用户消息；不要输出任何用户可见 card 或文字，下一步必须直接调用工具】';

export const NUDGE_TEXT = [
  TOOL_REMINDER_HEADING,
  '你已经接手这个应用创建任务，但 root index.html 还没有更新，delivery gates 也没通过。',
  '现在不要继续分析，不要 List 或读取无关文件。如果本 session 尚未 Read root index.html，先 Read 一次满足覆盖保护；随后必须立刻 Write/Edit root index.html。写完后停止本轮，宿主会自动安装和自测。',
].join('\n');

export const deliveryFailureText = (error: string): string =>
  [
    '系统检测到应用文件已落盘，但宿主安装和自测失败。',
    '请直接根据下面错误修改 root 文件；修复后停止本轮，宿主会再次安装和自测，不要让用户重试。',
    error.slice(0, 1800),
  ].join('\n');
