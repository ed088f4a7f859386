// Routes the user's decision to whatever is waiting for it.
import { MAIN_CHAT_APP_ID, SKILL_MAP } from '../../../../contracts/engine/vocabulary.ts';
import type { CommandApprovalDecision } from '../../../../contracts/ipc/command-approval.ts';
import { commentSafeJson } from '../../../../contracts/markers/grammar.ts';
import { pastedPartsOf } from '../../../../contracts/pasted-parts.ts';
import { sendActionResponse } from '../../../bridge/action-response.ts';
import { dropBuildSession } from '../../../bridge/delivery/build-tracking.ts';
import { confirmAction } from '../../../bridge/questions.ts';
import { dispatchRun, runs } from '../../../bridge/run-dispatch.ts';
import { desktopAPI } from '../../../desktop-api.ts';
import { useKivoAgentBridge } from '../../../store/bridge-store.ts';
import { useBuildProgress } from '../../../store/build-progress.ts';
import { useChatStore } from '../../../store/chat/chat-store.ts';
import { editChatAgentId, MAIN_CHAT_BUCKET } from '../../../store/chat/message.ts';
import { t } from '../../../store/translate.ts';
import type { ActiveGateData } from '../../../store/ui/gate-slice.ts';
import { useUIStore } from '../../../store/ui/ui-store.ts';

/** Closes the gate. An answer that cannot be delivered is shown as cancelled. */
export function answerGate(
  gate: ActiveGateData,
  optionId: string,
  text: string,
  label: string,
): void {
  const { markGateResponded, clearActiveGate } = useUIStore.getState();
  if (dispatchAction(gate, optionId, text)) markGateResponded(gate.id, label);
  clearActiveGate();
}

function dispatchAction(gate: ActiveGateData, optionId: string, text: string): boolean {
  const meta = gate.meta ?? {};
  switch (gate.type) {
    case 'confirm':
      confirmAction(String(meta.toolUseId), optionId === 'approve');
      return true;
    case 'permission':
      return sendActionResponse(
        { permissionId: meta.permissionId, grant: optionId },
        { appId: textOf(meta.appId), agentId: textOf(meta.agentId) },
      );
    case 'command-approval': {
      const reqId = textOf(meta.reqId);
      if (!reqId) {
        console.warn('[BottomDecisionCard] command-approval gate missing reqId');
        return false;
      }
      desktopAPI()
        ?.commandApproval?.respond?.({ reqId, decision: optionId as CommandApprovalDecision })
        // The request has timed out, and the main process has already denied it.
        .catch(() => {});
      return true;
    }
    case 'pause':
      if (meta.action === 'resume') resumeRun(meta, optionId);
      else continueBuild(meta, optionId, text);
      return true;
  }
}

/** Handles the answer for an interrupted run. */
function resumeRun(meta: Record<string, unknown>, optionId: string): void {
  const agentId = textOf(meta.agentId) ?? MAIN_CHAT_BUCKET;
  const { getMessages, addMessage } = useChatStore.getState();
  if (optionId === 'resume') continueRun(meta, t('bridge.continueRun'));
  else if (getMessages(agentId).at(-1)?.role === 'user') {
    addMessage(agentId, { role: 'assistant', content: t('bridge.stopped') });
  }
  if (optionId !== 'resume') {
    desktopAPI()
      ?.kivoagentGiveUpRun?.(textOf(meta.appId) ?? '', optionId === 'restart')
      .catch(console.warn);
  }
  dropBuildSession();
  useKivoAgentBridge.setState({
    resumableAppId: null,
    // The next message then starts with a new app.
    ...(optionId === 'restart' && { activeAppId: null }),
  });
}

/** Handles the answer for a build that failed or awaits confirmation of its requirements. */
function continueBuild(meta: Record<string, unknown>, optionId: string, text: string): void {
  const continues = optionId === 'confirm' || optionId === 'modify';
  // A build in the main chat continues in that conversation, not in one of the app's own.
  const isMainChatRun = meta.agentId === MAIN_CHAT_BUCKET && runs.isPaused(MAIN_CHAT_APP_ID);
  const target = isMainChatRun ? { ...meta, appId: MAIN_CHAT_APP_ID } : meta;
  if (continues) continueRun(target, (optionId === 'modify' && text) || t('bridge.continueRun'));
  else useKivoAgentBridge.setState({ pausedForUser: false });
  useBuildProgress.getState().updatePhase('kivoagent', continues ? 'coding' : 'idle');
}

function continueRun(meta: Record<string, unknown>, text: string): void {
  const appId = textOf(meta.appId) ?? '';
  const op = meta.op === 'debug' || meta.op === 'monitor' ? meta.op : 'chat';
  const request = op !== 'chat' && {
    op,
    appId,
    skill: SKILL_MAP[op],
    bundle: textOf(meta.bundle) ?? 'stable',
  };
  void dispatchRun({
    message: request ? `<!--KIVOSTRELL_REQUEST:${commentSafeJson(request)}-->\n${text}` : text,
    pastedTexts: pastedPartsOf(text),
    appId,
    op,
    agentId: textOf(meta.agentId) ?? editChatAgentId(appId),
    source: 'chat',
    allowWhilePaused: true,
    ...(meta.action === 'resume' && { isResume: true }),
  });
}

const textOf = (value: unknown) => (typeof value === 'string' && value ? value : undefined);
