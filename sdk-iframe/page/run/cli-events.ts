// Turns the `cli_*` events into bubbles and rows. The open bubble and the running calls are looked
// up in the transcript, so a resumed run continues them.
import type { RunEventPayloads } from '../../../contracts/authoring/run-events.ts';
import { presentToolUse } from '../../../contracts/authoring/tool-presenters.ts';
import { addItem, currentTurn } from '../items.ts';
import { type Run, transcript } from '../state.ts';
import { getLocale } from '../texts/catalog.ts';
import { hasCardOpener, splitCardBlocks } from '../transcript/store/card-blocks.ts';
import {
  type AssistantText,
  CLI_ACTIVITY,
  messageId,
  type ToolUse,
} from '../transcript/store/messages.ts';
import { recognizeActivity } from './activity.ts';

/** A text that ends in a newline closes its bubble, or is a row if it names an activity. */
export function addCliText(run: Run, text: string, isStep = false): void {
  const isWholeLine = text.endsWith('\n');
  const activity = isWholeLine ? recognizeActivity(text, isStep) : undefined;
  if (text.trim()) endAnnouncedStep();
  if (activity) {
    closeOpenText();
    const now = Date.now();
    // Such as "Installing and testing…": it runs until the next event.
    const isAnnounced = activity.title.endsWith('…');
    addItem({
      ...activity,
      type: 'tool_use',
      id: messageId('cli-activity'),
      runId: run.id,
      toolName: CLI_ACTIVITY,
      input: { text: text.trim() },
      status: isAnnounced ? 'running' : 'success',
      startedAt: now,
      ...(!isAnnounced && { endedAt: now }),
    });
  } else if (text) {
    const options = { id: messageId('cli-text'), source: 'cli', status: 'streaming' } as const;
    const bubble = findOpenText() ?? transcript.addAssistantMessage('', options);
    bubble.text += text;
    if (isWholeLine && !endsInsideCard(bubble.text)) closeOpenText();
  }
}

function endAnnouncedStep(): void {
  const step = transcript
    .getMessages()
    .findLast(
      (item): item is ToolUse => item.type === 'tool_use' && item.toolName === CLI_ACTIVITY,
    );
  if (step?.status === 'running') Object.assign(step, { status: 'success', endedAt: Date.now() });
}

export function closeOpenText(): void {
  const bubble = findOpenText();
  if (!bubble) return;
  bubble.status = 'done';
  transcript.extractCards(bubble);
}

export function upsertCliToolUse(run: Run, call: RunEventPayloads['cli_tool_use']): void {
  closeOpenText();
  endAnnouncedStep();
  const id = call.id || messageId('cli-tool');
  const [toolName, input] = [call.name || 'Tool', call.input ?? {}];
  const fields = { toolName, input, ...presentToolUse(toolName, input, '', getLocale()) };
  const known = findToolUse(run, id);
  if (known) Object.assign(known, fields);
  else {
    const isTaken = transcript.getMessages().some((one) => one.id === id);
    addItem({
      ...fields,
      type: 'tool_use',
      id: isTaken ? idWithin(run, id) : id,
      runId: run.id,
      status: 'running',
      startedAt: Date.now(),
    });
  }
}

export function finishCliToolUse(run: Run, result: RunEventPayloads['cli_tool_result']): void {
  const row = findToolUse(run, result.id);
  if (!row) return;
  Object.assign(row, presentToolUse(row.toolName, row.input, result.content ?? '', getLocale()));
  row.status = result.isError ? 'error' : 'success';
  row.endedAt = Date.now();
  if (result.isError) row.severity = 'error';
}

/** Shows a run's result if the run has said nothing else. */
export function addResultText(run: Run, text: string): void {
  const hasSpoken = transcript
    .getMessages()
    .some((item) => 'runId' in item && item.runId === run.id);
  const hasReplied = currentTurn().some((item) => 'source' in item && item.source === 'cli');
  if (text && !hasSpoken && !hasReplied) transcript.addAssistantMessage(text, { source: 'cli' });
}

/** A card can span several events. */
function endsInsideCard(text: string): boolean {
  const rest = splitCardBlocks(text).at(-1) ?? { text };
  return 'text' in rest && hasCardOpener(rest.text);
}

function findOpenText(): AssistantText | undefined {
  const last = transcript
    .getMessages()
    .findLast((item): item is AssistantText => item.type === 'assistant_text');
  return last?.source === 'cli' && last.status === 'streaming' ? last : undefined;
}

/** Some providers number the calls of each conversation anew. */
const idWithin = (run: Run, callId: string) => `${run.id}-${callId}`;

const findToolUse = (run: Run, callId: string) =>
  transcript
    .getMessages()
    .findLast(
      (one): one is ToolUse =>
        one.type === 'tool_use' &&
        one.runId === run.id &&
        (one.id === callId || one.id === idWithin(run, callId)),
    );
