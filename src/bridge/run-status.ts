// Reduces the current run's events to its status: typing, running tools and usage.
import type { RoutedAgentEvent } from '../../contracts/ipc/engine.ts';
import type { KivoAgentBridgeState, ToolUseEntry } from '../store/bridge-store.ts';
import { t } from '../store/translate.ts';
import { extractToolDetail } from './event-text.ts';

type RunStatus = Pick<KivoAgentBridgeState, 'currentTool' | 'toolUseStatus'>;

/** Id of the status row that reports a slow or unreachable model. */
const MODEL_NOTICE = 'api_retry';

export function statusAfter(
  status: RunStatus,
  event: RoutedAgentEvent,
): Partial<KivoAgentBridgeState> {
  switch (event.type) {
    case 'delta':
    case 'thinking':
      return { typing: true, connectionState: 'connected', ...withoutNotice(status) };
    case 'typing':
      return { typing: event.active };
    case 'phase':
      return { runPhase: event.phase, runElapsedMs: event.elapsedMs };
    case 'tool_start': {
      const detail = extractToolDetail(event.input);
      const others = { ...status, ...withoutNotice(status) };
      return withTool(others, event.toolCallId, { name: event.name, detail, phase: 'start' });
    }
    case 'tool_progress':
      return withTool(status, event.toolCallId, {
        name: event.name,
        detail: event.text,
        phase: 'update',
      });
    case 'tool_end':
      return withoutTool(status, event.toolCallId);
    case 'api_retry':
      return { connectionState: 'degraded', ...withNotice(status, retryText(event)) };
    case 'usage_update':
      return {
        totalTokens: event.totalTokens,
        estimatedCostUsd: event.estimatedCostUsd ?? 0,
        contextPct: event.contextPct,
      };
    case 'run_cancel_requested':
      return { cancelling: true };
    case 'run_ended':
      return { cancelling: false, ...withoutNotice(status) };
    case 'confirm_request': {
      const tool = status.toolUseStatus?.[event.toolCallId];
      return tool ? withTool(status, event.toolCallId, { ...tool, gateId: event.toolUseId }) : {};
    }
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

/** Adds the silence notice, unless a running or waiting tool already explains the pause. */
export function statusInSilence(status: RunStatus): Partial<KivoAgentBridgeState> {
  if (Object.keys(status.toolUseStatus ?? {}).some((id) => id !== MODEL_NOTICE)) return {};
  return withNotice(status, t('bridge.modelSilent'));
}

const withNotice = ({ toolUseStatus }: RunStatus, detail: string) => ({
  toolUseStatus: {
    ...toolUseStatus,
    [MODEL_NOTICE]: { name: MODEL_NOTICE, detail, phase: 'update' } satisfies ToolUseEntry,
  },
});

const withoutNotice = (status: RunStatus) =>
  status.toolUseStatus?.[MODEL_NOTICE] ? withoutTool(status, MODEL_NOTICE) : {};

function retryText({
  attempt,
  maxAttempts,
  waitMs,
  code,
}: Extract<RoutedAgentEvent, { type: 'api_retry' }>): string {
  const isUnreachable = code === 'api_connection_error' || code === 'upstream_timeout';
  const key = isUnreachable ? 'bridge.modelUnreachable' : 'bridge.modelBusy';
  return `${t(key, { seconds: Math.ceil(waitMs / 1000) })} (${attempt}/${maxAttempts})`;
}
