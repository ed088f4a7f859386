// The direct chats of a server: one agent process per app and working folder, one turn at a time.
import { HTTPException } from 'hono/http-exception';
import {
  isEndEvent,
  type RunEventDraft,
  SSE_SCHEMA_VERSION as schemaVersion,
} from '../../contracts/authoring/run-events.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { toReverseDnsAppId } from '../../contracts/package/app-id.ts';
import type { Locale } from '../../contracts/texts/translator.ts';
import { writeStagingRunMeta } from '../delivery/install.ts';
import type { RequestRoute } from '../model-proxy/request-route.ts';
import type { ServerContext } from '../server/context.ts';
import { getWorkspaceGeneration, reusableProviderSession } from '../sessions/sdk-sessions.ts';
import { ensureCliChatPreparedWorkspace } from '../workspace/prepare.ts';
import { type AgentConfig, normalizeCliChatConfig } from './agent-config.ts';
import { CliChatSession, type Turn } from './session.ts';
import { createDirectChatTranslator } from './texts.ts';

interface TurnOrder {
  prompt: string;
  runId: string | undefined;
  appId: string | undefined;
  workspace: string | undefined;
  route: RequestRoute;
  locale: Locale;
  /** For a repeated request: the last event that its reader has seen. */
  afterSeq: number;
}

export class DirectChats {
  readonly #server: ServerContext;
  readonly #sessions = new Map<string, CliChatSession>();

  constructor(server: ServerContext) {
    this.#server = server;
    server.shutdown.signal.addEventListener('abort', () => {
      for (const session of this.#sessions.values()) session.stop();
    });
  }

  /** Answers with the turn's events. A refused request has changed nothing. */
  async startTurn(order: TurnOrder): Promise<Response> {
    const { installedApps, config: serverConfig } = this.#server;
    const { runId, appId, route, locale } = order;
    const t = createDirectChatTranslator(locale);
    const installed = appId ? installedApps.getInstalledAppReference(appId) : null;
    const cwd = installed?.appDir ?? order.workspace ?? serverConfig.kivostrellRoot;
    const config = { appId, cwd, route };

    // Asked again after the wait, during which another request may have started a turn.
    const repeated =
      this.#answerRepeated(order, config) ??
      (await this.#prepare(order, config, installed !== null)) ??
      this.#answerRepeated(order, config);
    if (repeated) return repeated;

    console.log(
      `[cli-chat] request appId=${appId ?? '-'} runId=${runId ?? '-'} cwd=${cwd} baseUrlHost=${URL.parse(route.baseUrl)?.host ?? '-'} hasKey=${route.apiKey ? 'yes' : 'no'} model=${route.model || '-'} upstreamModel=${route.upstreamModel || '-'}`,
    );
    const { turn, response, resume } = this.#openTurn(order, config, installed?.appId);
    try {
      this.#getSession(config, resume).startTurn(turn, order.prompt);
    } catch (error) {
      turn.deliver({
        event: 'error',
        data: { message: t('chat.notStarted', { reason: messageOf(error) }) },
      });
    }
    return response;
  }

  interrupt(runId: string): boolean {
    return this.#sessions.values().some((session) => session.interrupt(runId));
  }

  /** Refuses a second turn, and gives a known run's events. Undefined if the turn may start. */
  #answerRepeated({ runId, appId, afterSeq, locale }: TurnOrder, config: AgentConfig) {
    if (this.#findReusable(config)?.isBusy) {
      throw new HTTPException(409, { message: createDirectChatTranslator(locale)('chat.busy') });
    }
    const { streams } = this.#server;
    const known = runId && (streams.get(runId) ?? streams.replay(runId, '', 'cli'));
    if (!known) return undefined;
    if (appId && known.appId && known.appId !== appId) {
      throw new HTTPException(404, { message: 'run stream not found for app' });
    }
    return known.subscribe(afterSeq);
  }

  async #prepare(order: TurnOrder, config: AgentConfig, existingApp: boolean): Promise<undefined> {
    const { appId, cwd } = config;
    if (!appId) return;
    const runId = order.runId ?? `cli-run-${Date.now().toString(36)}`;
    const { signal } = this.#server.shutdown;
    const request = { appId, cwd, runId, existingApp, signal, locale: order.locale };
    const result = await ensureCliChatPreparedWorkspace(this.#server, request);
    if (!result.ok) {
      const { error, status, lockTimedOut, lockWaitMs } = result;
      console.warn(
        `[cli-chat] host preflight prepare failed appId=${appId} runId=${order.runId ?? '-'} error=${error}`,
      );
      const reason = lockTimedOut ? 'director_lock_timeout' : 'host_preflight_prepare_failed';
      const res = Response.json({ error, reason, lockWaitMs }, { status });
      throw new HTTPException(status, { message: error, res });
    }
    if (!result.prepared) return;
    console.log(
      `[cli-chat] host preflight prepare done appId=${appId} runId=${order.runId ?? '-'} existingApp=${result.existingApp}`,
    );
    // The workspace reset has moved the working directory of any earlier process.
    this.#sessions.get(keyOf(config))?.stop();
  }

  #openTurn({ runId, locale }: TurnOrder, config: AgentConfig, installedId: string | undefined) {
    const server = this.#server;
    const { appId, cwd } = config;
    const context = {
      runtimeMode: 'cli',
      cwd,
      configHash: normalizeCliChatConfig(config),
      workspaceGeneration: getWorkspaceGeneration(cwd),
    } as const;
    const stored = server.runStore.readSession('cli', appId);
    const resume = (stored && reusableProviderSession(stored, context)) || undefined;
    if (!runId) return { ...streamWithoutRun(appId, locale), resume };

    if (appId) {
      const installedAppId = toReverseDnsAppId(appId) ?? appId;
      writeStagingRunMeta({ server, runId, appId, installedAppId }, undefined);
    }
    const { stream } = server.streams.start(runId, {
      ...context,
      op: installedId ? 'update' : 'create',
      status: resume ? 'recovering' : 'starting',
      appId,
      draftAppId: appId,
      targetAppId: installedId ?? appId,
      workspaceDir: cwd,
      providerSessionId: resume,
      providerProcessLive: false,
    });
    const turn: Turn = { runId, locale, deliver: ({ event, data }) => stream.append(event, data) };
    return { turn, response: stream.subscribe(), resume };
  }

  #findReusable(config: AgentConfig): CliChatSession | undefined {
    const session = this.#sessions.get(keyOf(config));
    const isReusable = session?.isAlive && session.configKey === normalizeCliChatConfig(config);
    return isReusable ? session : undefined;
  }

  /** A session with another configuration is replaced, also in the middle of a turn. */
  #getSession(config: AgentConfig, resume: string | undefined): CliChatSession {
    const reusable = this.#findReusable(config);
    if (reusable) return reusable;
    const key = keyOf(config);
    this.#sessions.get(key)?.stop();
    const session = new CliChatSession(this.#server, config, resume);
    this.#sessions.set(key, session);
    void session.ended.then(
      () => this.#sessions.get(key) === session && this.#sessions.delete(key),
    );
    return session;
  }
}

const keyOf = ({ appId, cwd }: AgentConfig) => JSON.stringify([appId, cwd]);

/** These events are neither numbered nor stored. The turn goes on if the reader leaves. */
function streamWithoutRun(
  appId: string | undefined,
  locale: Locale,
): { turn: Turn; response: Response } {
  let sink: ReadableStreamDefaultController<Uint8Array> | undefined;
  const body = new ReadableStream<Uint8Array>({
    start(controller) {
      sink = controller;
      sink.enqueue(Buffer.from(': connected\n\n'));
    },
    cancel() {
      sink = undefined;
    },
  });
  function deliver({ event, data }: RunEventDraft): void {
    const payload = JSON.stringify({ schemaVersion, runId: null, appId, ...data });
    sink?.enqueue(Buffer.from(`event: ${event}\ndata: ${payload}\n\n`));
    if (isEndEvent({ event, data })) sink?.close();
  }
  const headers = {
    'Content-Type': 'text/event-stream; charset=utf-8',
    'Cache-Control': 'no-cache, no-transform',
    Connection: 'keep-alive',
    'X-Accel-Buffering': 'no',
  };
  return { turn: { runId: undefined, locale, deliver }, response: new Response(body, { headers }) };
}
