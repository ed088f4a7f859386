// What a tool of the engine is, and what it may use of the run that calls it.
import { z } from 'zod';
import type { KivoAgentEvent, OpPhase } from '../events.ts';
import type { EngineOptions, LLMToolDefinition, RunRequest } from '../interface.ts';
import type { MemoryStore } from '../memory/memory-store.ts';

export interface ToolOutput {
  content: string;
  isError?: boolean;
  /** PNG or other images in base64, shown to the model beside the text. */
  images?: { mediaType: string; data: string }[];
}

/** The call waits for the user: the run ends, and the answer continues it. */
export interface Parked {
  gate: Extract<KivoAgentEvent, { type: 'permission_request' | 'input_request' | 'plan' }>;
}

export type ToolReply = string | ToolOutput | Parked;

export interface ConfirmAsk {
  title: string;
  description: string;
  risk: 'medium' | 'high';
}

/** One run as its tools see it. */
export interface ToolRun {
  request: RunRequest;
  sessionId: string;
  signal: AbortSignal;
  host: EngineOptions;
  memory: MemoryStore;
  emit(event: KivoAgentEvent): void;
  /** Files for the user, named at the end of the answer. */
  outbox: { filePath: string; fileName: string }[];
}

export interface ToolCall extends ToolRun {
  toolCallId: string;
  /** Whether the user has allowed this call, or all such calls, to touch a target. */
  isGranted(scope: string, target: string): boolean;
  /** False without a question when nobody can answer. */
  confirm(ask: ConfirmAsk): Promise<boolean>;
}

export interface EngineTool {
  definition: LLMToolDefinition;
  phase: OpPhase;
  run(input: unknown, call: ToolCall): Promise<ToolReply>;
}

export function defineTool<Input extends z.ZodObject>(tool: {
  name: string;
  description: string;
  input: Input;
  phase: OpPhase;
  run(input: z.infer<Input>, call: ToolCall): Promise<ToolReply> | ToolReply;
}): EngineTool {
  const { $schema, ...inputSchema } = z.toJSONSchema(tool.input, {
    io: 'input',
    override: ({ jsonSchema }) => {
      // Every whole number has this bound, and the model pays for reading it.
      if (jsonSchema.maximum === Number.MAX_SAFE_INTEGER) delete jsonSchema.maximum;
    },
  });
  return {
    definition: { name: tool.name, description: tool.description, inputSchema },
    phase: tool.phase,
    async run(input, call) {
      const checked = tool.input.safeParse(input);
      if (!checked.success) return failed(`Wrong arguments: ${z.prettifyError(checked.error)}`);
      return tool.run(checked.data, call);
    },
  };
}

export const failed = (content: string): ToolOutput => ({ content, isError: true });

/** What people read, in the language of their window. */
export const inLocale = <Texts>({ locale }: RunRequest, english: Texts, chinese: Texts): Texts =>
  locale?.startsWith('zh') ? chinese : english;

/** Long results cost the model's memory: the start and the end say the most. */
export function shorten(text: string, limit = 30_000): string {
  if (text.length <= limit) return text;
  const head = Math.floor(limit * 0.7);
  const left = text.length - limit;
  return `${text.slice(0, head)}\n… ${left} characters left out …\n${text.slice(head - limit)}`;
}
