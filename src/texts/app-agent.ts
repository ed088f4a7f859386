import { defineTexts } from '../../contracts/texts/translator.ts';

export const appAgentTexts = defineTexts({
  title: { en: '{name} Agent', zh: '{name} Agent' },
  open: { en: 'App agent chat', zh: '应用 Agent 聊天' },
  starting: { en: 'Starting app agent...', zh: '启动应用助手...' },
  newConversation: { en: 'New conversation', zh: '新会话' },
  reload: { en: 'Reload', zh: '重新加载' },
  collapse: { en: 'Collapse chat', zh: '收起会话' },
  placeholder: {
    en: 'Ask about this app, or say what you want to do',
    zh: '问问这个应用，或说你想完成什么',
  },
  welcome: { en: 'What would you like to do?', zh: '想做点什么？' },
  introduction: {
    en: "I'm this app's agent — just tell me what you need.",
    zh: '我是这个应用的 Agent，你有什么需要的尽管给我说～',
  },
  noModel: { en: 'This agent needs a model.', zh: '这个 Agent 需要先连接模型。' },
  connectModel: { en: 'Connect a model', zh: '连接模型' },
  waitingForUser: { en: 'Waiting for your approval', zh: '等待你的确认' },
  stop: { en: 'Stop', zh: '停止' },
  stopped: { en: 'Stopped.', zh: '已停止。' },
  failed: { en: 'App agent failed: {error}', zh: '应用 Agent 执行失败：{error}' },
  completed: { en: 'App agent completed.', zh: '应用 agent 已完成。' },
  noExpenses: {
    en: 'Query completed: no matching expenses.',
    zh: '查询完成：未找到匹配的支出记录。',
  },
  expenses: {
    en: 'Query completed. Expenses found: {count}, total {total}',
    zh: '查询完成：找到 {count} 条支出记录，总计 {total}',
  },
  filesRead: { en: 'Read {count} files', zh: '读取了 {count} 个文件' },
  filesEdited: { en: 'Edited {count} files', zh: '修改了 {count} 个文件' },
  callCount: { en: '{count} calls', zh: '{count} 次调用' },

  mentions: { en: 'Other agents', zh: '其他 Agent' },
  attachFolder: { en: 'Attach a folder', zh: '添加文件夹' },
  uploadFailed: { en: 'Upload failed', zh: '上传失败' },
  uploading: { en: 'Uploading…', zh: '上传中…' },
  stillUploading: { en: 'Attachment still uploading…', zh: '附件还在上传，请稍候…' },
  filesSkipped: {
    en: 'Some files skipped (image ≤10MB / file ≤25MB / max 10)',
    zh: '部分文件被跳过（图片≤10MB / 文件≤25MB / 最多 10 个）',
  },

  skill: { en: 'App Skill', zh: '应用 Skill' },
  toolCount: { en: '{count} MCP', zh: '{count} MCP' },
  noTools: { en: 'No MCP tools', zh: '暂无 MCP 工具' },
  downloadSkill: { en: 'Download SKILL.md', zh: '下载 SKILL.md' },

  tasks: { en: 'Tasks and requests', zh: '任务与请求' },
  taskFrom: { en: 'from {name}', zh: '来自 {name}' },
  inboundTask: { en: 'From {name}: {text}', zh: '来自 {name}：{text}' },
  sentTo: { en: 'Sent to {name}', zh: '已发送给 {name}' },
  replyOf: { en: '{name} reply', zh: '{name} 回复' },
  pending: { en: 'Sending', zh: '发送中' },
  queued: { en: 'Waiting', zh: '排队中' },
  delivered: { en: 'Delivered', zh: '已送达' },
  working: { en: 'Working', zh: '处理中' },
  ambiguousTarget: {
    en: '@{target} matches multiple targets. Keep typing a more specific name.',
    zh: '@{target} 命中了多个目标，请继续输入更完整的名称。',
  },
  unsupportedTarget: {
    en: '@{target} is not an available A2A target.',
    zh: '@{target} 不是可投递的 A2A 目标。',
  },
  sendFailed: { en: 'Failed to send to {name}: {reason}', zh: '发送给 {name} 失败：{reason}' },
});

/** Tasks that app agents send to the main chat. */
export const mainChatTaskTexts = defineTexts({
  prompt: {
    en: 'A2A task from app agent "{name}":\n{text}\n\nAct as the main chat and genuinely complete this task. Use normal main-chat capabilities when tools, files, app operations, or user confirmation are needed.\nWhen done, reply only with the result that should be sent back to the app agent; if user confirmation is still needed, state exactly what needs confirmation.',
    zh: '来自应用 Agent「{name}」的 A2A 任务：\n{text}\n\n请你作为主 chat 真实完成这个任务。需要调用工具、查看文件、操作应用或确认用户意图时，按主 chat 的正常能力执行。\n完成后只把需要回传给该应用 Agent 的结果写在回复里；如果任务还需要用户确认，请明确说明需要确认什么。',
  },
  unfinished: {
    en: 'Main chat has not completed the A2A task from {name} yet. Check the main chat later or resend.',
    zh: '主 chat 还没有完成来自 {name} 的 A2A 任务，请稍后查看主会话或重新发送。',
  },
  question: { en: 'Run this task from {name}?', zh: '要执行来自 {name} 的任务吗？' },
  warning: {
    en: 'The main chat can read your files and run programs. Its answer goes back to the app.',
    zh: '主 chat 可以读取你的文件并运行程序，它的回答会发回给该应用。',
  },
  run: { en: 'Run task', zh: '执行任务' },
  decline: { en: 'Decline', zh: '拒绝' },
  declineAll: { en: 'Decline all from this app', zh: '拒绝该应用的所有任务' },
  declined: { en: 'The user declined this task.', zh: '用户拒绝了这个任务。' },
});
