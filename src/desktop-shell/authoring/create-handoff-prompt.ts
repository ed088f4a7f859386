// Turns a request of the main chat, with the turns before it, into a brief for the app builder.
import { fallbackCreateHandoffPrompt } from '../../../contracts/authoring/handoff-template.ts';
import type { RoutingCalls, TranscriptTurn } from '../../../contracts/authoring/run-request.ts';
import { bearerHeader } from '../../../contracts/authoring/server-routes.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import type { Locale } from '../../../contracts/texts/translator.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { ensureAuthoringServer } from './host/authoring-server.ts';
import { loadCreateRoute } from './runner/load-create-route.ts';

const PATH = '/api/create-handoff-prompt';
const HANDOFF_PROMPT_TIMEOUT_MS = 20_000;
const MAX_PROMPT_LENGTH = 6500;

const appAgentRequirements: Record<Locale, string> = {
  en: `

Required for the app's own agent and its skill:
- Write manifest.agent with enabled=true. It is visible by default; set visible=false only if the app really needs no chat window.
- Write manifest.agent.skill or manifest.agent.system_prompt: what the app does, for whom, its core flow, its tools and its limits.
- If an outside AI tool builds the app through /kivoapp, it still offers the equivalent of a SKILL.md for download.
- If the app can query, store, export or analyse data, declare MCP tools in manifest.exports, each with mcp_instruction, ui_tooltip and inputSchema.
- The app's agent reads this skill and these exports when it runs. Without them it does not know what the app can do, and the app counts as unfinished.`,
  zh: `

应用内 Agent / Skill 必填要求：
- 必须生成 manifest.agent 且 enabled=true；默认 visible=true，只有应用确实不需要对话窗口时才设 visible=false。
- 必须写 manifest.agent.skill 或 manifest.agent.system_prompt，说明应用做什么、目标用户、核心流程、提供的工具和能力边界。
- 外部 AI 工具走 /kivoapp 创建时，仍要有等价于 SKILL.md 的可下载内容。
- 应用能查询、写入、导出或分析数据时，在 manifest.exports 声明 MCP 工具，每个都带 mcp_instruction、ui_tooltip 和 inputSchema。
- 应用内 Agent 在运行时读取这份 skill 和 MCP exports；缺少它们，Agent 就不知道应用能做什么，应用视为未完成。`,
};

/** Never rejects: when the server cannot help, the brief comes from a template. */
export async function composeMainChatCreateHandoffPrompt(
  prompt: string,
  transcriptContext: TranscriptTurn[],
): Promise<string> {
  const composed = await requestPrompt(prompt, transcriptContext).catch((error) => {
    console.warn('[create-handoff] using the template:', messageOf(error));
  });
  const { locale } = useUIStore.getState();
  const requirements = appAgentRequirements[locale];
  const brief =
    composed?.slice(0, MAX_PROMPT_LENGTH - requirements.length) ||
    fallbackCreateHandoffPrompt(prompt, transcriptContext, locale);
  return brief + requirements;
}

async function requestPrompt(prompt: string, transcriptContext: TranscriptTurn[]) {
  // The request carries the key, so it goes only to the address that was just confirmed.
  const server = await ensureAuthoringServer();
  if (!server) return undefined;
  const route = await loadCreateRoute(server.agent);
  if (!route) return undefined;
  const response = await fetch(server.url + PATH, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', ...bearerHeader(server.token) },
    body: JSON.stringify({
      ...route,
      prompt,
      transcriptContext,
      locale: useUIStore.getState().locale,
    }),
    signal: AbortSignal.timeout(HANDOFF_PROMPT_TIMEOUT_MS),
  });
  if (!response.ok) throw new Error(`create-handoff-prompt ${response.status}`);
  const reply: RoutingCalls[typeof PATH]['reply'] = await response.json();
  return reply.prompt.trim();
}
