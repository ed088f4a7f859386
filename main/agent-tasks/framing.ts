// The texts that the desktop injects into a participant's session.

export interface TaskHeading {
  taskId: string;
  taskTitle: string;
  channelId: string;
}

const MAX_CATCHUP_MESSAGES = 24;

const headingOf = ({ taskId, taskTitle, channelId }: TaskHeading) => `task_id: ${taskId}
task_title: ${taskTitle}
channel_id: ${channelId}`;

export const formatAgentTaskPrompt = (
  turn: TaskHeading & { appId: string; agentId: string; prompt: string },
) => `<kivostrell-agent-task>
app_id: ${turn.appId}
${headingOf(turn)}
agent_id: ${turn.agentId}
instruction: You are running inside a standard KivoStrell task session. Task-channel IM will be injected by Desktop; do not poll for IM.
</kivostrell-agent-task>

${turn.prompt}`;

export const formatAgentTaskChannelMessage = (
  turn: TaskHeading & Record<'from' | 'to' | 'source' | 'messageKey' | 'message', string>,
) => `<kivostrell-agent-task-channel-message>
${headingOf(turn)}
from: ${turn.from}
to: ${turn.to}
source: ${turn.source}
message_key: ${turn.messageKey}
delivered_by: KivoStrell Desktop
instruction: This is a task-channel IM message injected into this participant session. Treat it as the next user turn for this task only.
</kivostrell-agent-task-channel-message>

${turn.message}`;

export function formatAgentTaskCatchup(
  taskPrompt: string,
  messages: readonly Record<'ts' | 'from' | 'message', string>[],
): string {
  const history = messages
    .slice(-MAX_CATCHUP_MESSAGES)
    .map(({ ts, from, message }) => `- ${ts} ${from}: ${message}`)
    .join('\n');
  return `<kivostrell-agent-task-late-join-context>
mode: one_time_channel_catchup
instruction: You are joining this task after it already started. Read the task prompt and recent channel context once. Future task-channel IM messages will be delivered incrementally by Desktop.
</kivostrell-agent-task-late-join-context>

<task_prompt>
${taskPrompt}
</task_prompt>

<recent_task_channel_messages>
${history || '当前任务频道暂无历史消息。'}
</recent_task_channel_messages>`;
}

export const formatClaudeStreamJsonUserMessage = (text: string) =>
  `${JSON.stringify({ type: 'user', message: { role: 'user', content: [{ type: 'text', text }] } })}\n`;
