// The tool interface, and the run context that tools receive.
import { z } from 'zod';
import type { KivoAgentEvent, OpPhase } from '../events.ts';
import type { EngineOptions, LLMToolDefinition, RunRequest } from '../interface.ts';
import type { Scheduler } from '../jobs/scheduler.ts';
import type { MemoryStore } from '../memory/memory-store.ts';
import type { KnownText, PrintedPage, Wording } from '../run/known-text.ts';
import type { OutsideWrite } from './command-rules/outside-files.ts';

export interface ToolOutput {
  content: string;
  isError?: boolean;
  /** PNG or other images in base64, shown to the model beside the text. */
  images?: { mediaType: string; data: string }[];
}

/** The call needs the user's input: the run ends, and the answer resumes it. */
export interface Parked {
  gate: Extract<KivoAgentEvent, { type: 'permission_request' | 'input_request' | 'plan' }>;
}

export type ToolReply = string | ToolOutput | Parked;

export interface ConfirmPrompt {
  title: string;
  description: string;
  risk: 'medium' | 'high';
  /** A stranger may be behind it, so an absent-minded answer must be a no. */
  isDenyFirst?: boolean;
}

/** The run context available to tools. */
export interface ToolRun {
  request: RunRequest;
  sessionId: string;
  signal: AbortSignal;
  host: EngineOptions;
  memory: MemoryStore;
  jobs: Pick<Scheduler, 'schedule' | 'list' | 'remove'>;
  emit(event: KivoAgentEvent): void;
  /** Files for the user, listed at the end of the answer. */
  outbox: { filePath: string; fileName: string }[];
  /** Those of its own folder, of which the user now has a copy. */
  sentFiles: Set<string>;
  readFiles: Set<string>;
  /** What other conversations have made for the user in the run's own folder. */
  userFiles: readonly string[];
  known: KnownText;
  /** Whether it is a file that a chat has made in its folder, in another conversation with texts by others. */
  mayHoldOthersText(path: string): boolean;
  /** Whether the agent has made the user's document itself, and of no texts by others. */
  isOwnWork(path: string): boolean;
  noteOwnWork(paths: readonly string[]): void;
  startedAt: number;
  /** What the user has decided on commands of this run, and on its other changes. */
  commands: {
    allowedWrites: OutsideWrite[];
    hasRefused: boolean;
    /** The user has not let it open an address, or run a script in a page, that carries something. */
    hasRefusedToSend?: boolean;
    /** Whether the run may use programs after it has read texts by others. */
    mayRunPrograms?: boolean;
    /** They have worked on files that hold texts by others, and may have written these elsewhere. */
    hasCopies?: boolean;
    /** Apps that it may not change. */
    refusedApps?: string[];
    /** Those that it has changed. */
    changedApps?: Set<string>;
    /** When the run began, or the first of several, whose question nobody has answered yet. */
    unansweredSince?: number;
    /** What holds from earlier requests. What they allow ends when this one reads something new of others. */
    earlier?: {
      mayRunPrograms?: boolean | undefined;
      changedApps?: ReadonlySet<string>;
      unansweredSince?: number | undefined;
    };
  };
}

/** What the run loop needs of a call, whoever supplies the tools. */
export interface BaseCall {
  toolCallId: string;
  signal: AbortSignal;
}

export interface ToolCall extends ToolRun, BaseCall {
  /** Whether the user has granted access to the target, for this call or permanently. */
  isGranted(scope: string, target: string): boolean;
  /** Asks for approval. Resolves to undefined if no user answers. */
  confirm(ask: ConfirmPrompt): Promise<boolean | undefined>;
  /** Shows the run as waiting for the user until the answer comes. */
  waitForUser<T>(ask: () => Promise<T>): Promise<T>;
}

export interface EngineTool<Call = ToolCall> {
  definition: LLMToolDefinition;
  phase: OpPhase;
  /**
   * What its answers are: by default something of the user's, which the agent may have composed. Null if
   * they say nothing that the call has not said.
   */
  wording?: Wording | null;
  /** The page that a call has answered with, if the answer can hold nothing else. */
  pageOf?(input: unknown, answer: string): PrintedPage | undefined;
  /** It tells the run's known text by itself whose text it has read. */
  notesItself?: true;
  /** The app that offers it. */
  appId?: string;
  /** The app that the call changes, or works on what is saved in it. The user may be asked about it. */
  changedApp?(input: unknown, call: Call): Promise<string | undefined>;
  run(input: unknown, call: Call): Promise<ToolReply>;
}

export function defineTool<Input extends z.ZodObject, Call = ToolCall>(tool: {
  name: string;
  description: string;
  input: Input;
  phase: OpPhase;
  wording?: Wording | null;
  pageOf?(input: z.infer<Input>, answer: string): PrintedPage | undefined;
  changedApp?(input: z.infer<Input>, call: Call): Promise<string | undefined> | string | undefined;
  run(input: z.infer<Input>, call: Call): Promise<ToolReply> | ToolReply;
}): EngineTool<Call> {
  const { $schema, ...inputSchema } = z.toJSONSchema(tool.input, {
    io: 'input',
    override: ({ jsonSchema }) => {
      // Zod adds this bound to every integer, which only wastes tokens.
      if (jsonSchema.maximum === Number.MAX_SAFE_INTEGER) delete jsonSchema.maximum;
    },
  });
  return {
    definition: { name: tool.name, description: tool.description, inputSchema },
    phase: tool.phase,
    ...(tool.wording !== undefined && { wording: tool.wording }),
    pageOf(input, answer) {
      const { data } = tool.input.safeParse(input);
      return data && tool.pageOf?.(data, answer);
    },
    async changedApp(input, call) {
      const { data } = tool.input.safeParse(input);
      return data && tool.changedApp?.(data, call);
    },
    async run(input, call) {
      const checked = tool.input.safeParse(input);
      if (!checked.success) return failed(`Wrong arguments: ${z.prettifyError(checked.error)}`);
      return tool.run(checked.data, call);
    },
  };
}

export const failed = (content: string): ToolOutput => ({ content, isError: true });

/** Picks the texts for the request's locale. */
export const inLocale = <Texts>({ locale }: RunRequest, english: Texts, chinese: Texts): Texts =>
  locale?.startsWith('zh') ? chinese : english;

/** Truncates the middle of a long result to save context; its start and end matter most. */
export function shorten(text: string, limit = 30_000): string {
  if (text.length <= limit) return text;
  const head = Math.floor(limit * 0.7);
  const left = text.length - limit;
  return `${text.slice(0, head)}\n… ${left} characters left out …\n${text.slice(head - limit)}`;
}
