// Turns an agent session's messages into the rows that the main chat renders. All text is prose
// here: a marker in an answer never becomes a card.
import { type ChatMessage, isConversationStart, type ToolStep } from '@kivostrell/agent-sdk/client';
import type { ChatActivity } from '@kivostrell/ui/narrative';
import type { MessageRow } from '../desktop-shell/chat/list/chat-rows.ts';
import { MessageText } from '../desktop-shell/chat/text/message-text.ts';
import { t } from '../store/translate.ts';
import { useUIStore } from '../store/ui/ui-store.ts';
import { labelOfTool } from '../texts/tool-label.ts';

export type TranscriptRow =
  MessageRow | { kind: 'sender' | 'state' | 'start'; key: string; answer: ChatMessage };

const minGroupSize = 3;

export class TranscriptRows {
  /** Each text is parsed piece by piece as it grows. */
  #texts = new Map<string, MessageText>();
  readonly #rows = new WeakMap<ChatMessage, TranscriptRow[]>();

  update(messages: readonly ChatMessage[]): TranscriptRow[] {
    this.#texts = new Map(
      messages.map(({ id, role }) => [id, this.#texts.get(id) ?? new MessageText(role === 'user')]),
    );
    return messages.flatMap((message) => {
      const rows = this.#rows.get(message) ?? this.#rowsOf(message);
      this.#rows.set(message, rows);
      return rows;
    });
  }

  #rowsOf(source: ChatMessage): TranscriptRow[] {
    const { id, role, content, status = 'done' } = source;
    if (isConversationStart(source)) return [{ kind: 'start', key: id, answer: source }];
    const steps = groupToolActivities(source.steps ?? []);
    const segments = this.#texts.get(id)?.update(content) ?? [];
    const parts = segments.map((segment) => ({ segment }));
    const rows = (parts.length === 0 && steps.length > 0 ? [{}] : parts).map(
      (part, index, all): TranscriptRow => ({
        ...part,
        kind: 'message',
        key: `${id}/${index}`,
        message: { id, role, content, timestamp: '' },
        steps,
        isFirst: index === 0,
        isLast: index === all.length - 1,
        showTimestamp: role === 'assistant',
        isGrouped: false,
      }),
    );
    if (source.sender) rows.unshift({ kind: 'sender', key: `${id}/sender`, answer: source });
    if (status !== 'done') rows.push({ kind: 'state', key: `${id}/state`, answer: source });
    return rows;
  }
}

/** Three or more successful calls of one tool in a row become one step. */
function groupToolActivities(steps: readonly ToolStep[]): ChatActivity[] {
  const groups: [ToolStep, ...ToolStep[]][] = [];
  for (const step of steps) {
    const group = groups.at(-1);
    const isSameTool = group?.[0].name.toLowerCase() === step.name.toLowerCase();
    if (isSameTool && group[0].status === 'success' && step.status === 'success') group.push(step);
    else groups.push([step]);
  }
  return groups.flatMap((group) => {
    const count = group.length;
    if (count < minGroupSize) return group.map(toActivity);
    return {
      ...toActivity(group[0]),
      title: groupTitle(group[0], count),
      summary: t('appAgent.callCount', { count }),
    };
  });
}

function groupTitle(step: ToolStep, count: number): string {
  if (/^read(?:_file)?$/i.test(step.name)) return t('appAgent.filesRead', { count });
  if (/^(?:multi)?edit$/i.test(step.name)) return t('appAgent.filesEdited', { count });
  return `${toActivity(step).title} ×${count}`;
}

function toActivity({ name, ...step }: ToolStep): ChatActivity {
  const title = labelOfTool(name, useUIStore.getState().locale);
  return { ...step, type: 'tool', sequence: Number(step.id), title, toolName: name };
}
