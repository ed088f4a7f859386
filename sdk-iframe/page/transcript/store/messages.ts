// The items of a transcript. They are plain data, so the list survives a round trip through JSON.
import type { ToolPresentation } from '../../../../contracts/authoring/tool-presenters.ts';

export type Fields = Record<string, unknown>;
export type WorkStatus = 'running' | 'success' | 'error' | 'canceled' | 'rejected';
export type SystemSeverity = 'info' | 'warning' | 'error';

type TextSource =
  | 'runtime'
  | 'requirement_understanding'
  | 'cli'
  | 'host_progress'
  | 'typing_indicator'
  | 'card_compact'
  | 'client_fallback';
type CardSource = 'runtime' | 'llm' | 'host_progress' | 'client_fallback' | 'client_decision';

export interface SelectedElement {
  label?: string | undefined;
  selector?: string | undefined;
}

export interface UserMessage {
  type: 'user_message';
  id: string;
  text: string;
  selectedElements: SelectedElement[];
  attachedFiles: string[];
  /** The files and folders that came with it. */
  localPaths?: string[];
  /** It answered a question of the agent's. */
  isAnswer?: true;
  /** The model that does not accept what it says, and no longer gets it. */
  refusedBy?: string;
  /** What the agent is to be asked, until a run has taken it or the user has got an answer. */
  pendingPrompt?: string;
}

interface SystemMessage {
  type: 'system';
  id: string;
  text: string;
  severity: SystemSeverity;
  defaultVisible: boolean;
  /** Also tells the agent, whose earlier answers it corrects. */
  isForAgent?: true;
  /** Why the run failed. It was shown in the run's steps, and the user may ask about it. */
  reason?: string;
}

export interface AssistantText {
  type: 'assistant_text';
  id: string;
  text: string;
  status: 'streaming' | 'done';
  /** Absent for a text that was streamed from agent messages. */
  source?: TextSource;
}

export interface ChoiceTag {
  type: 'choice_tag';
  id: string;
  label: string;
  text: string;
  /** `auto`: the page chose because the user let the time run out. */
  tone: 'choice' | 'auto';
  /** What the agent had asked. The tag has taken the place of its card. */
  question?: string;
}

export interface Card {
  type: 'card';
  id: string;
  cardType: string;
  /** May be written by the model, so no field can be trusted to have its type. */
  payload: Fields;
  source: CardSource;
  runId: string | null;
  cardKey?: string;
  createdAt?: number;
  visibleAfter?: number;
}

/** The tool name of a step that the command-line tool has announced in a line of text. */
export const CLI_ACTIVITY = 'cli_activity';

export interface ToolUse extends Omit<ToolPresentation, 'iconName' | 'severity'> {
  type: 'tool_use';
  id: string;
  runId: string | null;
  toolName: string;
  input: Fields;
  severity: ToolPresentation['severity'] | 'error';
  /** Without one, the icon follows from the tool's name. */
  iconName?: string | null;
  status: WorkStatus;
  startedAt: number;
  endedAt?: number;
  progressDetail?: string;
  /** The call failed, but the run went on to succeed. */
  recovered?: true;
}

export interface Task {
  type: 'task';
  id: string;
  title: string;
  /** A `WorkStatus`, or whatever else the agent reports. */
  status: string;
  parentId: string | null;
  startedAt: number;
  endedAt?: number;
  detail?: string;
  iconName?: string;
}

export type TranscriptMessage =
  UserMessage | SystemMessage | AssistantText | ChoiceTag | Card | ToolUse | Task;

export const messageId = (prefix: string) =>
  `${prefix}-${Date.now()}-${Math.random().toString(36).slice(2, 8)}`;
