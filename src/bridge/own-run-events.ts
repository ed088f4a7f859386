// What an event changes for the run that this frame has dispatched.
import type { RoutedAgentEvent } from '../../contracts/ipc/engine.ts';
import { desktopAPI } from '../desktop-api.ts';
import { useBuildProgress } from '../store/build-progress.ts';
import { useChatStore } from '../store/chat/chat-store.ts';
import { useUIStore } from '../store/ui/ui-store.ts';
import { handleKivoAgentAppReady } from './app-ready.ts';
import { type ToolUseEntry, useKivoAgentBridge } from './bridge-store.ts';
import { errorMarker } from './error-payload.ts';
import { extractToolDetail, findAppMarkers } from './event-text.ts';
import { type CurrentRun, feedback, finishRun, pauseForUser, sendAbort } from './run-dispatch.ts';
import { isBuildRun } from './run-types.ts';

/** The main process stops a run at the same number; this one holds when it doesn't. */
export const MAX_EVENTS = 60_000;

const { setState: set, getState: get } = useKivoAgentBridge;
const RETRY_NOTICE = 'api_retry';

/** False when the event is dropped altogether. */
export function actOnEvent(run: CurrentRun, event: RoutedAgentEvent): boolean {
  run.eventCount++;
  if (run.eventCount > MAX_EVENTS) {
    stopFlood(run);
    return false;
  }
  switch (event.type) {
    case 'delta':
      set({ typing: true, ...withoutRetryNotice() });
      readMarkers(run, event.text);
      break;
    case 'typing':
      set({ typing: event.active });
      break;
    case 'thinking':
      set({ typing: true });
      break;
    case 'phase':
      set({ runPhase: event.phase, runElapsedMs: event.elapsedMs });
      break;
    case 'tool_start': {
      const detail = extractToolDetail(event.input);
      showTool(event.toolCallId, { name: event.name, detail, phase: 'start' });
      if (isBuildRun(run)) {
        useBuildProgress.getState().addToolActivity('kivoagent', event.name, detail);
      }
      break;
    }
    case 'tool_progress':
      showTool(event.toolCallId, { name: event.name, detail: event.text, phase: 'update' });
      break;
    case 'tool_end':
      hideTool(event.toolCallId);
      break;
    case 'api_retry':
      showTool(RETRY_NOTICE, { name: RETRY_NOTICE, detail: retryText(event), phase: 'update' });
      break;
    case 'usage_update':
      trackTokenUsageDelta(run.runId, event.totalTokens, { appId: run.appId, op: run.op });
      set({
        totalTokens: event.totalTokens,
        estimatedCostUsd: event.estimatedCostUsd ?? 0,
        contextPct: event.contextPct,
      });
      break;
    case 'confirm_request':
      set({ activeGateId: event.toolUseId, activeGateAgentId: run.agentId });
      break;
    case 'input_request': {
      const { inputId, title, description } = event;
      pauseForUser(run.appId);
      set({
        pendingInputRequest: {
          inputId,
          title,
          description,
          appId: run.appId,
          agentId: run.agentId,
        },
      });
      if (isBuildRun(run)) useBuildProgress.getState().setAwaitingInput('kivoagent');
      break;
    }
    case 'run_cancel_requested':
      set({ cancelling: true });
      break;
    case 'run_ended':
      endRun(run, event);
      break;
    case 'permission_request':
    case 'plan':
    case 'warning':
    case 'image_omitted':
    case 'file':
    case 'error':
      break;
  }
  return true;
}

function endRun(run: CurrentRun, event: Extract<RoutedAgentEvent, { type: 'run_ended' }>): void {
  set({ cancelling: false });
  if (run.op === 'update' && run.source === 'chat') feedback.suppressOnce(run.appId);
  const hasFailed = event.reason !== 'completed' && event.reason !== 'aborted';
  // The answer is drawn first, so that the next run's text can't land in it.
  queueMicrotask(() => {
    finishRun();
    if (hasFailed && event.resumable && !get().sending) offerResume(run);
  });
}

function offerResume({ appId, agentId }: CurrentRun): void {
  const isChinese = useUIStore.getState().locale === 'zh';
  set({ resumableAppId: appId });
  useUIStore.getState().setActiveGate({
    id: `resume-${appId}`,
    type: 'pause',
    title: isChinese ? '任务中断了，要继续吗？' : 'The task was interrupted. Continue?',
    options: [
      { id: 'resume', label: isChinese ? '继续' : 'Continue' },
      { id: 'restart', label: isChinese ? '重新开始' : 'Start over' },
      { id: 'cancel', label: isChinese ? '取消' : 'Cancel', variant: 'danger' },
    ],
    meta: { action: 'resume', appId, agentId },
  });
}

function readMarkers(run: CurrentRun, text: string): void {
  run.text += text;
  const { markers, scannedTo } = findAppMarkers(run.text, run.scannedTo);
  run.scannedTo = scannedTo;
  for (const { name, payload } of markers) {
    if (name === 'KIVO_PAUSE') {
      pauseForUser(run.appId);
      useBuildProgress.getState().setPaused('kivoagent');
      continue;
    }
    run.gotAppReadyMarker = true;
    const data = parseRecord(payload);
    const appId = typeof data.appId === 'string' && data.appId ? data.appId : run.appId;
    void handleKivoAgentAppReady(appId, run.op, data, run.agentId);
  }
}

function stopFlood(run: CurrentRun): void {
  console.warn('[KivoAgent] Event safety valve triggered — too many events');
  const content = errorMarker({
    error: `Event stream exceeded ${MAX_EVENTS} events — auto-aborted to prevent runaway`,
    code: 'safety_valve_exceeded',
    recoverable: true,
    recoveryHint: '建议拆分长任务或 /new 开启新会话',
    appId: run.appId,
  });
  useChatStore.getState().addMessage(run.agentId, { role: 'assistant', content });
  sendAbort();
}

function showTool(key: string, entry: ToolUseEntry): void {
  set(({ toolUseStatus }) => ({
    currentTool: key === RETRY_NOTICE ? get().currentTool : entry.name,
    toolUseStatus: { ...toolUseStatus, [key]: entry },
  }));
}

function hideTool(key: string): void {
  const { [key]: _ended, ...rest } = get().toolUseStatus ?? {};
  const running = Object.values(rest);
  set({
    currentTool: running.at(-1)?.name ?? null,
    toolUseStatus: running.length > 0 ? rest : null,
  });
}

function withoutRetryNotice() {
  const { toolUseStatus } = get();
  if (!toolUseStatus?.[RETRY_NOTICE]) return {};
  const { [RETRY_NOTICE]: _over, ...rest } = toolUseStatus;
  return { toolUseStatus: Object.keys(rest).length > 0 ? rest : null };
}

function retryText({
  attempt,
  maxAttempts,
  waitMs,
}: Extract<RoutedAgentEvent, { type: 'api_retry' }>): string {
  const seconds = Math.ceil(waitMs / 1000);
  return useUIStore.getState().locale === 'zh'
    ? `模型服务繁忙，${seconds} 秒后重试（${attempt}/${maxAttempts}）`
    : `The model service is busy. Trying again in ${seconds} s (${attempt}/${maxAttempts})`;
}

const countedTokens = new Map<string, number>();

/** A smaller total than before means a fresh count. */
export function trackTokenUsageDelta(scope: string, totalTokens: number, meta: object): void {
  if (!Number.isFinite(totalTokens) || totalTokens <= 0) return;
  const before = countedTokens.get(scope) ?? 0;
  countedTokens.set(scope, totalTokens);
  const tokensUsed = totalTokens > before ? totalTokens - before : totalTokens;
  if (totalTokens === before) return;
  desktopAPI()
    ?.trackEvent?.('token_usage', { ...meta, tokensUsed, totalTokens })
    .catch(() => {});
}

function parseRecord(payload: string): Record<string, unknown> {
  try {
    const data: unknown = JSON.parse(payload);
    return data && typeof data === 'object' ? (data as Record<string, unknown>) : {};
  } catch {
    return {};
  }
}
