// What an event of the run in flight changes in what is shown about it, beside its messages.
import type { RoutedAgentEvent } from '../../contracts/ipc/engine.ts';
import type { Locale } from '../texts/translations.ts';
import type { KivoAgentBridgeState, ToolUseEntry } from './bridge-store.ts';
import { extractToolDetail } from './event-text.ts';

type RunStatus = Pick<KivoAgentBridgeState, 'currentTool' | 'toolUseStatus'>;

const RETRY_NOTICE = 'api_retry';

export function statusAfter(
  status: RunStatus,
  event: RoutedAgentEvent,
  locale: Locale,
): Partial<KivoAgentBridgeState> {
  switch (event.type) {
    case 'delta':
      return { typing: true, ...(status.toolUseStatus?.[RETRY_NOTICE] && withoutRetry(status)) };
    case 'thinking':
      return { typing: true };
    case 'typing':
      return { typing: event.active };
    case 'phase':
      return { runPhase: event.phase, runElapsedMs: event.elapsedMs };
    case 'tool_start': {
      const detail = extractToolDetail(event.input);
      return withTool(status, event.toolCallId, { name: event.name, detail, phase: 'start' });
    }
    case 'tool_progress':
      return withTool(status, event.toolCallId, {
        name: event.name,
        detail: event.text,
        phase: 'update',
      });
    case 'tool_end':
      return withoutTool(status, event.toolCallId);
    case 'api_retry': {
      const { toolUseStatus } = status;
      const notice = { name: RETRY_NOTICE, detail: retryText(event, locale), phase: 'update' };
      return { toolUseStatus: { ...toolUseStatus, [RETRY_NOTICE]: notice as ToolUseEntry } };
    }
    case 'usage_update':
      return {
        totalTokens: event.totalTokens,
        estimatedCostUsd: event.estimatedCostUsd ?? 0,
        contextPct: event.contextPct,
      };
    case 'run_cancel_requested':
      return { cancelling: true };
    case 'run_ended':
      return { cancelling: false };
    case 'confirm_request':
    case 'permission_request':
    case 'input_request':
    case 'plan':
    case 'warning':
    case 'image_omitted':
    case 'file':
    case 'error':
      return {};
  }
}

const withTool = ({ toolUseStatus }: RunStatus, id: string, tool: ToolUseEntry): RunStatus => ({
  currentTool: tool.name,
  toolUseStatus: { ...toolUseStatus, [id]: tool },
});

function withoutTool({ toolUseStatus }: RunStatus, id: string): RunStatus {
  const { [id]: _ended, ...rest } = toolUseStatus ?? {};
  const running = Object.values(rest);
  return {
    currentTool: running.at(-1)?.name ?? null,
    toolUseStatus: running.length > 0 ? rest : null,
  };
}

const withoutRetry = (status: RunStatus) => ({
  toolUseStatus: withoutTool(status, RETRY_NOTICE).toolUseStatus,
});

function retryText(
  { attempt, maxAttempts, waitMs }: Extract<RoutedAgentEvent, { type: 'api_retry' }>,
  locale: Locale,
): string {
  const seconds = Math.ceil(waitMs / 1000);
  return locale === 'zh'
    ? `模型服务繁忙，${seconds} 秒后重试（${attempt}/${maxAttempts}）`
    : `The model service is busy. Trying again in ${seconds} s (${attempt}/${maxAttempts})`;
}
