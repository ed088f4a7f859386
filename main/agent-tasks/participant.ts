// One agent in a task. Its turns run one after the other, each as a streamed process, except that an
// agent that keeps its input open takes the next turn in the same process.
import type {
  ParticipantRecord,
  TaskParticipant,
} from '../../contracts/app-bridge/actions/agent-tasks.ts';
import type { StreamEvent } from '../../contracts/app-bridge/page-messages.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { isRecord, isText, parseRecord } from '../../contracts/records.ts';
import type { ProcessStream } from '../host-process/process-stream.ts';
import { formatClaudeStreamJsonUserMessage } from './framing.ts';
import {
  type AgentTaskSpawnPayload,
  buildAgentTaskTurnSpawnPayload,
  type ChatTurn,
  routeOf,
} from './spawn-payload.ts';

type Thread = Pick<ProcessStream, 'threadId' | 'write'>;
export type StartThread = (
  payload: AgentTaskSpawnPayload,
  onEvent: (event: StreamEvent) => void,
) => Promise<Thread>;

const maxLineLength = 4_000_000;
/** The history travels in the environment, whose size the system limits. */
const maxHistoryLength = 200_000;

export class Participant {
  readonly input: TaskParticipant;
  readonly #joinedAt = new Date().toISOString();
  readonly #queue: { prompt: string; startThread: StartThread }[] = [];
  #status: ParticipantRecord['status'] = 'idle';
  #threadId: string | null = null;
  #lastError: string | null = null;
  #cliSessionId: string | null = null;
  #history: ChatTurn[] = [];
  #hasProcess = false;
  /** Set while the process reads further turns from its input. */
  #listener: Thread | undefined;

  constructor(input: TaskParticipant) {
    this.input = input;
  }

  /** Leaves out the participant's key and variables. */
  serialize(): ParticipantRecord {
    const { agentId, cli, model } = this.input;
    return {
      agentId,
      cli,
      model,
      route: routeOf(this.input),
      threadId: this.#threadId,
      status: this.#status,
      joinedAt: this.#joinedAt,
      lastError: this.#lastError,
      cliSessionId: this.#cliSessionId,
    };
  }

  /** Resolves when the turn has started or is queued. A failure shows in the status. */
  async takeTurn(prompt: string, startThread: StartThread): Promise<void> {
    this.#queue.push({ prompt, startThread });
    await this.#advance();
  }

  async #advance(): Promise<void> {
    if (this.#hasProcess && !this.#listener) return;
    const turn = this.#queue.shift();
    if (!turn) return;
    this.#status = 'running';
    this.#lastError = null;
    if (this.#listener) {
      void this.#listener.write(formatClaudeStreamJsonUserMessage(turn.prompt));
    } else {
      await this.#start(turn.prompt, turn.startThread);
    }
    await this.#advance();
  }

  async #start(prompt: string, startThread: StartThread): Promise<void> {
    this.#hasProcess = true;
    try {
      const resumeMarker = this.#cliSessionId ?? undefined;
      const input = { ...this.input, resumeMarker, history: this.#history };
      const payload = buildAgentTaskTurnSpawnPayload(input, prompt);
      const thread = await startThread(payload, this.#follow(prompt));
      this.#threadId = thread.threadId;
      if (this.#hasProcess && payload.stdin?.closeAfterWrite === false) this.#listener = thread;
    } catch (error) {
      this.#hasProcess = false;
      this.#endTurn(messageOf(error));
    }
  }

  #follow(prompt: string): (event: StreamEvent) => void {
    let partialLine = '';
    let errorTail = '';
    return (event) => {
      if (event.type === 'stderr') errorTail = `${errorTail}${event.chunk}`.slice(-1000);
      if (event.type === 'stdout') {
        const lines = `${partialLine}${event.chunk}`.split('\n');
        partialLine = (lines.pop() ?? '').slice(-maxLineLength);
        for (const line of lines) this.#readLine(line, prompt);
      }
      if (!event.end) return;
      this.#readLine(partialLine, prompt);
      this.#hasProcess = false;
      this.#listener = undefined;
      if (this.#status === 'running') {
        const failure = event.message ?? (errorTail.trim() || `Exited with code ${event.exitCode}`);
        this.#endTurn(event.exitCode === 0 ? null : String(failure));
      }
      void this.#advance();
    };
  }

  #readLine(text: string, prompt: string): void {
    const line = parseRecord(text) ?? {};
    const sessionId = line.session_id ?? line.thread_id;
    // It becomes an argument of the next turn.
    if (isText(sessionId) && !sessionId.startsWith('-')) this.#cliSessionId = sessionId;
    if (line.type === 'result') {
      if (!line.is_error) this.#remember(prompt, String(line.result));
      this.#endTurn(line.is_error ? String(line.result ?? 'The turn failed') : null);
    } else if (line.type === 'turn.failed') {
      this.#endTurn(isRecord(line.error) ? String(line.error.message) : 'The turn failed');
    } else if (line.type === 'assistant') {
      this.#status = 'running';
    }
  }

  #remember(prompt: string, answer: string): void {
    if (routeOf(this.input) !== 'desktop-direct-external') return;
    this.#history.push({ role: 'user', content: prompt }, { role: 'assistant', content: answer });
    while (JSON.stringify(this.#history).length > maxHistoryLength) this.#history.splice(0, 2);
  }

  #endTurn(error: string | null): void {
    this.#status = error === null ? 'idle' : 'failed';
    this.#lastError = error;
  }
}
