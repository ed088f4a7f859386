// Pauses tool calls until the user approves or denies them.
import { randomUUID } from 'node:crypto';
import { replaceInvisible } from '@kivostrell/node-kit/invisible-text';
import type { KivoAgentEvent } from '../events.ts';
import type { RunRequest } from '../interface.ts';
import { type ConfirmPrompt, inLocale } from '../tools/tool.ts';

export class Confirmations {
  readonly #waiting = new Map<string, (approved: boolean) => void>();
  readonly #issuedIds = new Set<string>();

  /** Resolves to undefined if no user answers, and to false also if the run is aborted. */
  ask(
    request: RunRequest,
    signal: AbortSignal,
    emit: (event: KivoAgentEvent) => void,
    { toolCallId, toolName, ask }: { toolCallId: string; toolName: string; ask: ConfirmPrompt },
  ): Promise<boolean | undefined> {
    if (signal.aborted) return Promise.resolve(false);
    if (!request.canConfirm) return request.askAtDesktop?.(ask) ?? Promise.resolve(undefined);
    // Tool-call ids repeat across conversations, and an answer must never approve another call.
    const toolUseId = this.#issuedIds.has(toolCallId) ? randomUUID() : toolCallId;
    this.#issuedIds.add(toolUseId);
    const { promise, resolve } = Promise.withResolvers<boolean>();
    const settle = (approved: boolean) => {
      this.#waiting.delete(toolUseId);
      resolve(approved);
    };
    this.#waiting.set(toolUseId, settle);
    signal.addEventListener('abort', () => settle(false), { once: true });
    const [allow, deny] = inLocale(request, ['Allow', 'Deny'], ['允许', '拒绝']);
    emit({
      type: 'confirm_request',
      confirmationId: randomUUID(),
      toolUseId,
      toolCallId,
      toolName,
      title: ask.title,
      description: replaceInvisible(ask.description),
      severity: ask.risk === 'high' ? 'danger' : 'warning',
      risk: ask.risk,
      options: [
        { id: 'approve', label: allow },
        { id: 'deny', label: deny, style: 'danger' },
      ],
      ...(ask.isDenyFirst && { isDenyFirst: true }),
    });
    return promise;
  }

  /** Returns false if no confirmation is pending under this id. */
  answer(toolUseId: string, approved: boolean): boolean {
    const settle = this.#waiting.get(toolUseId);
    settle?.(approved);
    return settle !== undefined;
  }
}
