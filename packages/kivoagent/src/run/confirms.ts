// Tool calls that stand still until somebody says yes or no.
import { randomUUID } from 'node:crypto';
import type { KivoAgentEvent } from '../events.ts';
import type { RunRequest } from '../interface.ts';
import { type ConfirmAsk, inLocale } from '../tools/tool.ts';

export class Confirms {
  readonly #waiting = new Map<string, (approved: boolean) => void>();

  /** False without a question when nobody can answer, and when the run is stopped. */
  ask(
    request: RunRequest,
    signal: AbortSignal,
    emit: (event: KivoAgentEvent) => void,
    { toolCallId, toolName, ask }: { toolCallId: string; toolName: string; ask: ConfirmAsk },
  ): Promise<boolean> {
    if (!request.canConfirm || signal.aborted) return Promise.resolve(false);
    const { promise, resolve } = Promise.withResolvers<boolean>();
    const settle = (approved: boolean) => {
      this.#waiting.delete(toolCallId);
      resolve(approved);
    };
    this.#waiting.set(toolCallId, settle);
    signal.addEventListener('abort', () => settle(false), { once: true });
    const [allow, deny] = inLocale(request, ['Allow', 'Deny'], ['允许', '拒绝']);
    emit({
      type: 'confirm_request',
      confirmationId: randomUUID(),
      toolUseId: toolCallId,
      toolName,
      title: ask.title,
      description: ask.description,
      severity: ask.risk === 'high' ? 'danger' : 'warning',
      risk: ask.risk,
      options: [
        { id: 'approve', label: allow },
        { id: 'deny', label: deny, style: 'danger' },
      ],
    });
    return promise;
  }

  /** False: nothing waits under this id. */
  answer(toolCallId: string, approved: boolean): boolean {
    const settle = this.#waiting.get(toolCallId);
    settle?.(approved);
    return settle !== undefined;
  }
}
