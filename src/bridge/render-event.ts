// Renders engine events as chat messages, activities and cards.
import { explainWait } from '../../contracts/engine/model-failure.ts';
import type { RoutedAgentEvent } from '../../contracts/ipc/engine.ts';
import { useKivoAgentBridge } from '../store/bridge-store.ts';
import { useChatStore } from '../store/chat/chat-store.ts';
import { useUIStore } from '../store/ui/ui-store.ts';
import { labelOfTool } from '../texts/tool-label.ts';
import { errorMarker } from './error-payload.ts';
import { extractToolDetail, missingRuntime } from './event-text.ts';
import { sanitizeVisibleAssistantText } from './final-text.ts';
import { engineMarker } from './markers.ts';

/** Warnings that the model has already received and the user can't act on. */
const SUPPRESSED_WARNING_CATEGORIES: ReadonlySet<string> = new Set([
  'tool_failure_stagnation',
  'progress_governor_startup',
  'progress_governor_finalize',
  'progress_governor_stagnation',
  'context_overflow_recovery',
  'output_tokens_recovery',
  'stream_recovery',
  'thinking_degradation',
  'tool_progress_extension',
  'browser_handoff_required',
  'tool_name_pollution',
  'cache_break',
  'session_save_failed',
  'stream_waiting',
]);

export function renderEvent(event: RoutedAgentEvent, agentId: string | undefined): void {
  if (!agentId) return;
  const chat = useChatStore.getState();
  const addCard = (content: string) => {
    if (!hasRecentIdenticalAssistantMessage(agentId, content)) {
      chat.addMessage(agentId, { role: 'assistant', content });
    }
  };
  switch (event.type) {
    case 'delta':
      chat.appendDelta(agentId, event.text);
      break;
    case 'tool_start':
      chat.upsertActivity(agentId, event.toolCallId, {
        type: 'tool',
        toolName: event.name,
        title: labelOfTool(event.name, useUIStore.getState().locale),
        detail: extractToolDetail(event.input) || undefined,
        startedAt: Date.now(),
      });
      break;
    case 'tool_end': {
      const status = event.isError ? 'error' : 'success';
      chat.finishActivity(agentId, event.toolCallId, status, event.summary, event.durationMs);
      const language = missingRuntime(event.summary);
      if (language) addCard(engineMarker('RUNTIME_INSTALL', { language }));
      break;
    }
    case 'confirm_request':
      addCard(engineMarker('CONFIRM', fieldsOf(event)));
      break;
    case 'permission_request':
      // Some providers reuse tool call ids, and a recorded answer would keep the question from showing.
      useUIStore.getState().clearRespondedGate(event.permissionId);
      useKivoAgentBridge.setState({ livePermissionId: event.permissionId });
      addCard(engineMarker('PERMISSION', { ...fieldsOf(event), agentId }));
      break;
    case 'input_request':
      addCard(engineMarker('INPUT_REQUEST', { ...fieldsOf(event), agentId }));
      break;
    case 'plan':
      addCard(engineMarker('PLAN', { ...fieldsOf(event), agentId }));
      break;
    case 'warning':
      if (!SUPPRESSED_WARNING_CATEGORIES.has(event.category)) {
        addCard(engineMarker('WARNING', fieldsOf(event)));
      }
      break;
    case 'error':
      addCard(
        errorMarker({
          recoveryHint: explainWait(event.resetAfterSec, useUIStore.getState().locale),
          ...event,
          appId: event.routeAppId,
        }),
      );
      break;
    case 'image_omitted':
      chat.addBadgeToLastMessage(agentId, {
        kind: 'image_omitted',
        reason: event.reason,
        model: event.model,
        provider: event.provider,
        omitted_count: event.omittedCount,
      });
      break;
    case 'file':
      addCard(engineMarker('FILE', { filePath: event.filePath, fileName: event.fileName }));
      break;
    case 'run_ended': {
      renderFinalText(agentId, event.finalText, event.harmlessAddresses);
      chat.finishAllRunningActivities(
        agentId,
        event.reason === 'completed' ? 'success' : 'cancelled',
      );
      break;
    }
    case 'thinking':
    case 'typing':
    case 'phase':
    case 'tool_progress':
    case 'api_retry':
    case 'usage_update':
    case 'run_cancel_requested':
      break;
  }
}

/** Replaces the streamed text with the final answer, unless that is empty. */
export function renderFinalText(agentId: string, text: string, harmlessAddresses?: string[]): void {
  const finalText = sanitizeVisibleAssistantText(text);
  if (!finalText) return;
  const chat = useChatStore.getState();
  if (chat.getTurn(agentId).isNew) chat.appendDelta(agentId, finalText);
  chat.updateLastMessage(agentId, finalText, harmlessAddresses);
}

function hasRecentIdenticalAssistantMessage(agentId: string, content: string): boolean {
  if (!content) return false;
  for (const message of useChatStore.getState().getMessages(agentId).slice(-3).reverse()) {
    // The same error after a new user message is shown again.
    if (message.role !== 'assistant') return false;
    if (message.content === content) return true;
    if (message.content && !message.content.startsWith('<!--')) return false;
  }
  return false;
}

/** The event's payload, without its routing fields. */
function fieldsOf(event: RoutedAgentEvent): object {
  const { type, seq, runId, routeAgentId, routeAppId, routeOp, ...fields } = event;
  return fields;
}
