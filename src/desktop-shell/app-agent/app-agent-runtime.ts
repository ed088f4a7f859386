// One app's own agent in the shell: its session, and the tasks that reach it over the bus. It lives
// outside React, so that opening or closing the app never disturbs a task.
import { type AgentEvent, AgentSession, getTransport } from '@kivostrell/agent-sdk/client';
import { createStore } from 'zustand';
import {
  type A2AEvent,
  type A2AMessageEnvelope,
  type A2AParticipant,
  completionOf,
  makeA2AId,
} from '../../../contracts/a2a/records.ts';
import { toEngineLocale } from '../../../contracts/locales.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { pastedPartsOf } from '../../../contracts/pasted-parts.ts';
import {
  classifyAndCollectAttachments,
  composeRunMessage,
  type FileReference,
} from '../../bridge/attachments.ts';
import { desktopAPI } from '../../desktop-api.ts';
import { ensureEngine } from '../../model-config/engine-start.ts';
import { appNameOf } from '../../store/apps/app-entry.ts';
import { useAppStore } from '../../store/apps/app-store.ts';
import { t } from '../../store/translate.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import {
  claimA2A,
  completeA2A,
  listA2AEvents,
  reportA2AActivity,
  sendA2A,
  subscribeA2AEvents,
} from '../a2a/a2a-client.ts';
import {
  A2A_HEARTBEAT_THROTTLE_MS,
  createThrottledPinger,
  isA2AProgressEvent,
} from '../a2a/a2a-heartbeat.ts';
import { buildA2AMentionOptions, resolveA2AMention } from '../a2a/mention-resolver.ts';
import { buildA2AContextualMessage } from './a2a-context.ts';
import { formatA2ACompletionText } from './completion-text.ts';
import {
  applyBusEvent,
  type Exchanges,
  exchangesWithin,
  formatInboundA2AText,
  taskEntryId,
  withEntry,
} from './exchanges.ts';

interface RuntimeState extends Exchanges {
  sessionId: string | null;
}

/** The most that a session takes with one message. */
const maxImages = 10;

const currentLocale = () => useUIStore.getState().locale;
const runtimes = new Map<string, AppAgentRuntime>();

/** Starts the runtime on first use. It lasts until its app is deleted. */
export function getAppAgentRuntime(appId: string): AppAgentRuntime {
  const runtime = runtimes.get(appId) ?? new AppAgentRuntime(appId);
  runtimes.set(appId, runtime);
  return runtime;
}

class AppAgentRuntime {
  readonly state = createStore<RuntimeState>(() => ({ sessionId: null, history: [], open: [] }));
  readonly #appId: string;
  readonly #session: Promise<AgentSession>;
  readonly #takenIds = new Set<string>();
  #isWorking = false;

  constructor(appId: string) {
    this.#appId = appId;
    this.#session = Promise.try(() => AgentSession.open(getTransport(), { appId }));
    this.#session.then(
      ({ id }) => this.state.setState({ sessionId: id }),
      (error) => console.warn(`[app-agent] no session for ${appId}:`, error),
    );
    const stopFollowing = this.#followBus();
    const stopWatching = useAppStore.subscribe((now, before) => {
      const isListed = ({ apps }: typeof now) =>
        apps.some((app) => app.package.manifest.id === appId);
      if (isListed(now) || !isListed(before)) return;
      runtimes.delete(appId);
      stopWatching();
      stopFollowing();
      this.#session.then((session) => session.close()).catch(() => {});
    });
  }

  /** Sends a text to the agent that it names. False if it was not sent: the user keeps the draft. */
  async send(text: string): Promise<boolean> {
    const locale = toEngineLocale(currentLocale());
    const options = buildA2AMentionOptions(useAppStore.getState().apps, locale);
    const route = resolveA2AMention(text, options);
    if (route.status === 'ok') {
      return this.#sendRequest(route.participant, route.strippedText || text);
    }
    if (route.status === 'none') return false;
    const notice = route.status === 'ambiguous' ? 'ambiguousTarget' : 'unsupportedTarget';
    this.#addNotice(t(`appAgent.${notice}`, { target: route.targetText }));
    return false;
  }

  get #participant(): A2AParticipant {
    const appId = this.#appId;
    const app = useAppStore.getState().getApp(appId);
    return { kind: 'app', appId, displayName: app ? appNameOf(app, currentLocale()) : appId };
  }

  async #sendRequest(to: A2AParticipant, text: string): Promise<boolean> {
    const context = { kind: 'conversation', appId: this.#appId } as const;
    try {
      const ack = await sendA2A({
        id: makeA2AId('msg'),
        from: this.#participant,
        to,
        text,
        context,
      });
      if (ack.status === 'rejected') throw new Error(ack.reason ?? 'unknown');
      return true;
    } catch (error) {
      this.#addNotice(t('appAgent.sendFailed', { name: to.displayName, reason: messageOf(error) }));
      return false;
    }
  }

  #addNotice(content: string): void {
    const id = `a2a_invalid_${crypto.randomUUID()}`;
    const notice = { id, role: 'assistant', content, timestamp: Date.now() } as const;
    this.state.setState((state) => withEntry(state, notice));
  }

  /** Replays the journal, then follows the bus. Returns a function that stops. */
  #followBus(): () => void {
    let heldEvents: A2AEvent[] | undefined = [];
    const apply = (events: A2AEvent[]) => {
      this.state.setState((state) =>
        events.reduce<Exchanges>((sum, event) => applyBusEvent(sum, event, this.#appId), state),
      );
      void this.#work();
    };
    void listA2AEvents({ appId: this.#appId })
      .catch((error) => {
        console.warn('[app-agent] earlier exchanges could not be read:', error);
        return [];
      })
      .then((earlier) => {
        apply([...earlier, ...(heldEvents ?? [])]);
        heldEvents = undefined;
      });
    return subscribeA2AEvents((event) => (heldEvents ? heldEvents.push(event) : apply([event])));
  }

  /** Answers the open tasks one at a time, each at most once. */
  async #work(): Promise<void> {
    const task = this.state
      .getState()
      .open.find(
        ({ direction, envelope }) => direction === 'in' && !this.#takenIds.has(envelope.id),
      );
    if (!task || this.#isWorking) return;
    this.#isWorking = true;
    this.#takenIds.add(task.envelope.id);
    await this.#answer(task.envelope).catch((error) => {
      console.warn(`[app-agent] task ${task.envelope.id} could not be answered:`, error);
    });
    this.#isWorking = false;
    void this.#work();
  }

  async #answer(task: A2AMessageEnvelope): Promise<void> {
    try {
      const { status } = await claimA2A(task.id, this.#participant);
      if (status !== 'claimed' && status !== 'already_claimed') return;
      await completeA2A(completionOf(task, 'completed', await this.#run(task)));
    } catch (error) {
      await completeA2A(completionOf(task, 'failed', messageOf(error)));
    }
  }

  /** The run has the task's id. After a reload of the shell, sending it again only adopts it. */
  async #run(task: A2AMessageEnvelope): Promise<string> {
    const { id: runId, correlationId, text, context } = task;
    const session = await this.#session;
    if (!(await ensureEngine())) throw new Error(t('appAgent.noModel'));
    const { ping } = createThrottledPinger(
      () => reportA2AActivity(correlationId),
      A2A_HEARTBEAT_THROTTLE_MS,
    );
    const stopReporting = session.subscribe((event?: AgentEvent) => {
      if (event?.runId === runId && isA2AProgressEvent(event)) ping();
    });
    // The user may stop the request where it came from.
    const stopIfClosed = () => {
      const isOpen = this.state.getState().open.some(({ envelope }) => envelope.id === runId);
      if (!isOpen) session.abort(runId).catch(() => {});
    };
    const stopFollowing = this.state.subscribe(stopIfClosed);
    try {
      const locale = currentLocale();
      const history = exchangesWithin(session.getMessages(), this.#settledHistory());
      const message = buildA2AContextualMessage(text, history, locale);
      const attached = await withFiles(message, context?.files ?? []);
      const displayMessage = formatInboundA2AText(task);
      const pastedTexts = pastedPartsOf(text);
      const options = { ...attached.options, pastedTexts, runId, displayMessage, locale };
      await session.send(attached.message, options);
      stopIfClosed();
      const { status, content, error } = await session.waitForAnswer(runId);
      if (status === 'aborted') throw new Error(t('appAgent.stopped'));
      if (status === 'error') throw new Error(error || 'agent run failed');
      return formatA2ACompletionText(content.trim()) || t('appAgent.completed');
    } finally {
      stopFollowing();
      stopReporting();
    }
  }

  /** Without the open tasks, which the agent would otherwise do ahead of their turn. */
  #settledHistory() {
    const { history, open } = this.state.getState();
    return history.filter(
      ({ id }) => !open.some(({ envelope }) => taskEntryId(envelope.id) === id),
    );
  }
}

/** What the user attached in the main chat reaches the app's agent as if attached in its panel. */
async function withFiles(text: string, files: FileReference[]) {
  const collected = await classifyAndCollectAttachments(files, desktopAPI() ?? {});
  const images = collected.imageBlocks.filter((block) => block.type === 'image');
  const droppedCount = collected.droppedCount + Math.max(0, images.length - maxImages);
  const message = String(composeRunMessage(text, { ...collected, droppedCount, imageBlocks: [] }));
  const attachedPaths = files.map(({ path }) => path);
  return { message, options: { attachments: images.slice(0, maxImages), attachedPaths } };
}
