// The ordered items of one app's chat. The store neither renders nor saves them.
import type { LedgerSnapshot } from '../../../../contracts/authoring/delivery-ledger.ts';
import { foldWhitespace } from '../../../../contracts/authoring/request-text.ts';
import { presentToolUse } from '../../../../contracts/authoring/tool-presenters.ts';
import { parseJson } from '../../../../contracts/markers/grammar.ts';
import { isRecord, isText } from '../../../../contracts/records.ts';
import { getLocale, t } from '../../texts/catalog.ts';
import { coalesceCards, HOST_OWNED_LLM_CARD_TYPES, splitCardBlocks } from './card-blocks.ts';
import {
  type AssistantText,
  type Card,
  type ChoiceTag,
  type Fields,
  messageId,
  type SystemSeverity,
  type Task,
  type ToolUse,
  type TranscriptMessage,
  type UserMessage,
  type WorkStatus,
} from './messages.ts';
import { adaptSdkMessage, createAdapterState, type TranscriptEvent } from './sdk-adapter.ts';
import { dedupeAssistantDelta, resendsText } from './streamed-text.ts';
import { inferStageFromTool } from './working-card.ts';

type EventOf<Type> = Extract<TranscriptEvent, { type: Type }>;
type CardOptions = Partial<Omit<Card, 'type' | 'cardType' | 'payload'>>;

/** An understanding is not repeated while an earlier one is among this many last items. */
const understandingWindow = 12;

const createRunState = () => ({
  currentAssistantTextId: null as string | null,
  /** The open text's stream has resent text, so its pieces may overlap. */
  isTextResent: false,
  toolUsesById: new Map<string, ToolUse>(),
  tasksById: new Map<string, Task>(),
  inputBuffersByToolUseId: new Map<string, string>(),
  adapterState: createAdapterState(),
  appDelivered: false,
  /** Set by the page; the store only clears it. */
  ledgerSnapshot: null as LedgerSnapshot | null,
});

export class TranscriptStore {
  readonly state = {
    messages: [] as TranscriptMessage[],
    devEvents: [] as unknown[],
    devMode: false,
    currentRunId: null as string | null,
    ...createRunState(),
  };

  /** The live list, which callers may edit. Operations replace it, so never keep it across one. */
  getMessages(): TranscriptMessage[] {
    return this.state.messages;
  }

  replaceMessages(messages: TranscriptMessage[]): void {
    this.state.messages = messages;
  }

  clear(): void {
    this.beginRun(null);
    this.state.messages = [];
    this.state.devEvents = [];
  }

  beginRun(runId: string | null): void {
    Object.assign(this.state, createRunState());
    this.setCurrentRunId(runId);
  }

  /**
   * A run may resume between an answer's streamed text and the complete message that repeats it, or
   * between a tool call and its result.
   */
  noteResume(): void {
    const { messages, currentRunId, adapterState, toolUsesById } = this.state;
    const last = messages.findLast((item) => item.type === 'assistant_text');
    adapterState.restoredText = last?.text;
    for (const item of messages) {
      if (item.type === 'tool_use' && item.runId === currentRunId) toolUsesById.set(item.id, item);
    }
  }

  setCurrentRunId(runId: string | null): void {
    this.state.currentRunId = runId || null;
  }

  setDevMode(isOn: boolean): void {
    this.state.devMode = isOn;
  }

  addUserMessage(
    text: string,
    options: Partial<Omit<UserMessage, 'type' | 'id' | 'text'>> = {},
  ): UserMessage {
    const message: UserMessage = {
      selectedElements: [],
      attachedFiles: [],
      ...options,
      type: 'user_message',
      id: messageId('user'),
      text,
    };
    this.add(message);
    return message;
  }

  addSystemMessage(text: string, severity: SystemSeverity = 'info'): void {
    this.add({ type: 'system', id: messageId('sys'), text, severity, defaultVisible: true });
  }

  addAssistantMessage(
    text: string,
    options: Partial<Pick<AssistantText, 'id' | 'status' | 'source'>> = {},
  ): AssistantText {
    return this.add({ ...finishedText(text), source: 'runtime', ...options });
  }

  addChoiceTag(
    { label, text = '', tone = 'choice' }: Partial<Pick<ChoiceTag, 'label' | 'text' | 'tone'>>,
    { id = messageId('choice') } = {},
  ): ChoiceTag {
    return this.add({ type: 'choice_tag', id, label: label || t('transcript.chosen'), text, tone });
  }

  addCard(cardType: string, payload: Fields = {}, options: CardOptions = {}): Card {
    const card = this.add<Card>({
      ...this.createCard(cardType, payload, 'runtime'),
      cardKey: [payload.cardKey, payload.id].find(isText) ?? cardType,
      ...options,
      runId: options.runId ?? this.state.currentRunId,
    });
    this.state.messages = coalesceCards(this.state.messages);
    return card;
  }

  /** Ends every running call and task. A success also marks failed calls as recovered. */
  finishOpenWork(status: Exclude<WorkStatus, 'running'> = 'success'): void {
    const now = Date.now();
    for (const item of this.state.messages) {
      if (item.type === 'tool_use' && item.status === 'error' && status === 'success') {
        item.status = status;
        item.recovered = true;
        item.detail ||= t('transcript.recovered');
        item.endedAt ??= now;
      } else if ((item.type === 'tool_use' || item.type === 'task') && item.status === 'running') {
        item.status = status;
        item.endedAt = now;
      }
    }
  }

  /** Applies one message of a coding agent's output. */
  ingest(raw: unknown): TranscriptMessage[] {
    if (this.state.devMode) this.state.devEvents.push(raw);
    for (const event of adaptSdkMessage(raw, this.state.adapterState)) this.applyEvent(event);
    return this.state.messages;
  }

  /** Replaces a finished text by the texts and cards that it consists of. */
  extractCards(item: AssistantText): void {
    const segments = splitCardBlocks(item.text);
    if (segments.length === 0 || !this.state.messages.includes(item)) return;
    const pieces: TranscriptMessage[] = [];
    const addedTypes = new Set<string>();
    for (const segment of segments) {
      if ('text' in segment) {
        const text = segment.text.trim();
        if (!text) continue;
        pieces.push(pieces.includes(item) ? finishedText(text) : Object.assign(item, { text }));
      } else if (segment.cardType === 'kickoff') {
        pieces.push(...this.understandingOf(segment.payload));
      } else if (!HOST_OWNED_LLM_CARD_TYPES.has(segment.cardType)) {
        if (segment.cardType === 'done') this.finishOpenWork();
        addedTypes.add(segment.cardType);
        pieces.push(this.createCard(segment.cardType, segment.payload, 'llm'));
      }
    }
    const isSuperseded = (one: TranscriptMessage) =>
      one.type === 'card' && one.source === 'client_fallback' && addedTypes.has(one.cardType);
    const messages = this.state.messages.flatMap((one) => (one === item ? pieces : [one]));
    this.state.messages = coalesceCards(messages.filter((one) => !isSuperseded(one)));
  }

  private applyEvent(event: TranscriptEvent): void {
    const buffers = this.state.inputBuffersByToolUseId;
    switch (event.type) {
      case 'assistant_text_started':
        this.openText(event.id);
        break;
      case 'assistant_text_delta':
        this.appendText(event.text);
        break;
      case 'assistant_text_done':
        this.closeText();
        break;
      case 'tool_use_started':
        this.startTool(event);
        break;
      case 'tool_input_delta':
        buffers.set(event.id, (buffers.get(event.id) ?? '') + event.delta);
        break;
      case 'tool_use_progress':
        this.advanceTool(event);
        break;
      case 'tool_use_result':
        this.finishTool(event);
        break;
      case 'task_started':
        this.startTask(event);
        break;
      case 'task_progress':
        this.advanceTask(event);
        break;
      case 'system':
        this.addSystemMessage(event.text, event.severity);
        break;
      case 'session_done':
        this.finishOpenWork();
        break;
      case 'session_error':
        this.finishOpenWork('error');
        this.addSystemMessage(t('transcript.sessionFailed'), 'error');
        break;
      default:
        event satisfies never;
    }
  }

  private openText(id: string): AssistantText {
    this.state.currentAssistantTextId = id;
    this.state.isTextResent = false;
    return this.add({ type: 'assistant_text', id, text: '', status: 'streaming' });
  }

  private findOpenText(): AssistantText | undefined {
    const { messages, currentAssistantTextId } = this.state;
    const item = messages.findLast(({ id }) => id === currentAssistantTextId);
    return item?.type === 'assistant_text' ? item : undefined;
  }

  private appendText(piece: string): void {
    const item = this.findOpenText() ?? this.openText(messageId('text'));
    this.state.isTextResent ||= resendsText(item.text, piece);
    item.text += this.state.isTextResent ? dedupeAssistantDelta(item.text, piece) : piece;
  }

  private closeText(): void {
    const item = this.findOpenText();
    this.state.currentAssistantTextId = null;
    if (!item) return;
    item.status = 'done';
    this.extractCards(item);
  }

  private startTool({ id, toolName, input }: EventOf<'tool_use_started'>): void {
    const known = this.state.toolUsesById.get(id);
    if (known) {
      Object.assign(known, { input }, displayFields(toolName, input));
      return;
    }
    // Some providers number the calls of each conversation anew.
    const isTaken = this.state.messages.some((item) => item.id === id);
    const tool = this.add<ToolUse>({
      type: 'tool_use',
      id: isTaken ? messageId('tool') : id,
      runId: this.state.currentRunId,
      toolName,
      input,
      ...displayFields(toolName, input),
      status: 'running',
      startedAt: Date.now(),
    });
    this.state.toolUsesById.set(id, tool);
    this.syncWorkingCard(tool);
  }

  private advanceTool({ id, status, detail }: EventOf<'tool_use_progress'>): void {
    const tool = this.state.toolUsesById.get(id);
    if (!tool) return;
    const input = parseJson(this.state.inputBuffersByToolUseId.get(id) ?? '');
    if (isRecord(input)) Object.assign(tool, { input }, displayFields(tool.toolName, input));
    if (detail) tool.progressDetail = detail;
    tool.status = status;
    this.syncWorkingCard(tool);
  }

  private finishTool({ id, status, result }: EventOf<'tool_use_result'>): void {
    const tool =
      this.state.toolUsesById.get(id) ??
      this.state.messages.findLast((one) => one.type === 'tool_use' && one.status === 'running');
    if (tool?.type !== 'tool_use') return;
    Object.assign(tool, displayFields(tool.toolName, tool.input, result));
    tool.status = status;
    tool.endedAt = Date.now();
    this.syncWorkingCard(tool);
  }

  private startTask({ id, title, parentId }: EventOf<'task_started'>): void {
    if (this.state.tasksById.has(id)) return;
    const startedAt = Date.now();
    const task = this.add<Task>({
      type: 'task',
      id,
      title,
      status: 'running',
      parentId,
      startedAt,
    });
    this.state.tasksById.set(id, task);
  }

  private advanceTask({ id, status, detail }: EventOf<'task_progress'>): void {
    const task = this.state.tasksById.get(id);
    if (!task) return;
    task.status = status;
    if (detail) task.detail = detail;
    if (['success', 'error', 'canceled'].includes(status)) task.endedAt = Date.now();
  }

  private syncWorkingCard(tool: ToolUse): void {
    const { currentRunId, messages } = this.state;
    const isCurrent = ({ runId }: Card | ToolUse) => !currentRunId || runId === currentRunId;
    const stage = isCurrent(tool) && inferStageFromTool(tool);
    if (!stage) return;
    const { isDelivered, ...progress } = stage;
    this.state.appDelivered ||= isDelivered;
    const card = messages.findLast(
      (one): one is Card => one.type === 'card' && one.cardType === 'working' && isCurrent(one),
    );
    if (card) card.payload = { ...card.payload, ...progress, status: 'working' };
  }

  private understandingOf({ understanding }: Fields): AssistantText[] {
    const source = 'requirement_understanding';
    const text = foldWhitespace(String(understanding ?? '')).replace(/^我的理解[：:]\s*/, '');
    const isShown = this.state.messages
      .slice(-understandingWindow)
      .some((one) => one.type === 'assistant_text' && one.source === source && one.text.trim());
    if (!text || isShown) return [];
    return [{ ...finishedText(text), id: messageId('understanding'), source }];
  }

  private createCard(cardType: string, payload: Fields, source: Card['source']): Card {
    const runId = this.state.currentRunId;
    return { type: 'card', id: messageId('card'), cardType, payload, source, runId };
  }

  private add<Item extends TranscriptMessage>(item: Item): Item {
    this.state.messages.push(item);
    return item;
  }
}

const finishedText = (text: string): AssistantText => ({
  type: 'assistant_text',
  id: messageId('text'),
  text,
  status: 'done',
});

function displayFields(toolName: string, input: Fields, result?: string) {
  const { iconName: _, ...fields } = presentToolUse(toolName, input, result ?? '', getLocale());
  return fields;
}
