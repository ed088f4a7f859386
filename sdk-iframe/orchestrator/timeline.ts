// Turns the orchestrator's events, and the run's own remarks, into the events that the page draws.
import { randomSuffix } from '@kivostrell/node-kit/atomic-write';
import type { OrchestratorEvent } from '../../contracts/authoring/orchestrator-events.ts';
import type { DeliveryTarget } from '../delivery/delivery-target.ts';
import type { RunTranslator } from './texts.ts';

type EventOf<Kind> = Extract<OrchestratorEvent, { kind: Kind }>;

const narrationPauseMs = 100;

export class Timeline {
  readonly #emit: DeliveryTarget['emit'];
  readonly #t: RunTranslator;
  readonly #endedTasks = new Set<string>();
  #narration = '';
  #pause: NodeJS.Timeout | undefined;

  constructor(emit: DeliveryTarget['emit'], t: RunTranslator) {
    this.#emit = emit;
    this.#t = t;
  }

  say(line: string): void {
    this.flush();
    this.#emit('cli_text', { text: `${line}\n`, isStep: line.startsWith('· ') });
  }

  show(event: OrchestratorEvent): void {
    switch (event.kind) {
      case 'leader_text':
      case 'subagent_text':
        this.#narration += event.text ?? '';
        this.#pause ??= setTimeout(() => this.flush(), narrationPauseMs);
        break;
      case 'subagent_tool':
        this.#showTool(event);
        break;
      case 'task_update':
        this.#showTaskEnd(event);
        break;
      case 'model_status': {
        const { kind, ...status } = event;
        this.#emit('health_event', { kind, ...status });
        break;
      }
      case 'error':
        this.say(`\n⚠️ ${event.message || 'orchestrator error'}`);
        break;
      case 'subagent_spawned':
        // Each run of the agent numbers its tasks anew.
        this.#endedTasks.delete(event.subtaskId ?? '');
        this.flush();
        break;
      case 'final':
        this.flush();
    }
  }

  flush(): void {
    const text = this.#narration;
    clearTimeout(this.#pause);
    this.#pause = undefined;
    this.#narration = '';
    if (text) this.#emit('cli_text', { text: text.endsWith('\n') ? text : `${text}\n` });
  }

  /** A line in the user's words, with the original message behind it. */
  showWithDetails(title: string, message: string, isError = false): void {
    this.flush();
    const id = `orch-note-${Date.now()}-${randomSuffix()}`;
    const input = { title, detail: '', expand: message };
    this.#emit('cli_tool_use', { id, name: 'worker_tool', input });
    this.#emit('cli_tool_result', { id, content: message, isError });
  }

  #showTool({ summary, tool, subtaskId, taskId }: EventOf<'subagent_tool'>): void {
    const row =
      typeof summary === 'object'
        ? summary
        : { title: (summary ?? tool ?? '').trim(), detail: '', expand: '' };
    const { title, detail = '', expand = '' } = row;
    if (!title) return;
    this.flush();
    const id = `orch-tool-${subtaskId || taskId || 'worker'}-${Date.now()}-${randomSuffix()}`;
    this.#emit('cli_tool_use', { id, name: 'worker_tool', input: { title, detail, expand } });
    this.#emit('cli_tool_result', { id, content: expand || detail || title, isError: false });
  }

  #showTaskEnd({ subtaskId, state, summary }: EventOf<'task_update'>): void {
    const hasEnded = ['completed', 'failed', 'cancelled'].includes(state);
    if (!subtaskId || !hasEnded || this.#endedTasks.has(subtaskId)) return;
    this.#endedTasks.add(subtaskId);
    const t = this.#t;
    const [mark, plain] =
      state === 'completed' ? ['✓', t('run.taskDone')] : ['⚠️', t('run.taskNotDone', { state })];
    this.say(`${mark} ${summary?.trim() || plain}`);
  }
}
