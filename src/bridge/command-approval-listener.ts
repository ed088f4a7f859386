// The main process asks whether a program may run; the card above the input asks the person.
import { APPROVAL_TIMEOUT_MS } from '../../contracts/ipc/command-approval.ts';
import { desktopAPI } from '../desktop-api.ts';
import { useUIStore } from '../store/ui/ui-store.ts';

let unsubscribe: (() => void) | undefined;

export function initCommandApprovalListener(): void {
  unsubscribe ??= desktopAPI()?.commandApproval?.onRequest?.(({ reqId, displayLine }) => {
    const ui = useUIStore.getState();
    const isChinese = ui.locale === 'zh';
    ui.setActiveGate({
      id: reqId,
      type: 'command-approval',
      title: `⚠️ ${isChinese ? 'KivoAgent 想运行命令' : 'KivoAgent wants to run a command'}`,
      detail: [displayLine],
      options: [
        { id: 'session', label: isChinese ? '允许本次会话' : 'Allow This Session' },
        { id: 'once', label: isChinese ? '允许一次' : 'Allow Once' },
        { id: 'deny', label: isChinese ? '拒绝' : 'Deny', variant: 'danger' },
      ],
      defaultIndex: 0,
      meta: { reqId },
    });
    // By then the main process has denied it without a word.
    setTimeout(() => closeUnanswered(reqId), APPROVAL_TIMEOUT_MS);
  });
}

export function disposeCommandApprovalListener(): void {
  unsubscribe?.();
  unsubscribe = undefined;
}

function closeUnanswered(reqId: string): void {
  const { activeGate, clearActiveGate } = useUIStore.getState();
  if (activeGate?.id === reqId) clearActiveGate();
}
