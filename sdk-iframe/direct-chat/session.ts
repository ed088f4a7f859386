// One agent process that lives on between the turns of a direct chat.
import { basename } from 'node:path';
import {
  type AgentExit,
  type AgentProcess,
  builtInProgram,
  startAgentProcess,
} from '@kivostrell/coding-agent/client';
import { noteReads } from '../../contracts/authoring/read-others.ts';
import type { RunEventDraft } from '../../contracts/authoring/run-events.ts';
import { sanitizeLogContent } from '../../contracts/log-sanitizer.ts';
import { messageOf } from '../../contracts/message-of.ts';
import type { Locale } from '../../contracts/texts/translator.ts';
import { findOutsideAgent } from '../executor/executables.ts';
import { shouldUseAnthropicCompatProxy } from '../model-proxy/anthropic-proxy.ts';
import { createKeyMask } from '../runs/key-mask.ts';
import type { ServerContext } from '../server/context.ts';
import { recordSdkUsage } from '../sessions/recording.ts';
import { getWorkspaceGeneration } from '../sessions/sdk-sessions.ts';
import {
  type AgentConfig,
  buildCliChatEnv,
  normalizeCliChatConfig,
  type ProxyCredential,
} from './agent-config.ts';
import { EventMapper } from './event-mapper.ts';
import { createDirectChatTranslator } from './texts.ts';

/** Where a turn's events go. */
export interface Turn {
  runId: string | undefined;
  locale: Locale;
  deliver(event: RunEventDraft): void;
}

const interruptGraceMs = 3000;
const stderrTailLines = 10;

export class CliChatSession {
  readonly configKey: string;
  /** Resolves when the process is gone and its last turn has ended. */
  readonly ended: Promise<void>;
  readonly #server: ServerContext;
  readonly #config: AgentConfig;
  readonly #agent: AgentProcess;
  readonly #mask: ReturnType<typeof createKeyMask>;
  #proxied: ProxyCredential | undefined;
  #turn: (Turn & { mapper: EventMapper; interruptTimer?: NodeJS.Timeout }) | undefined;
  #isStopping = false;

  constructor(server: ServerContext, config: AgentConfig, resume: string | undefined) {
    const { appId, cwd, route } = config;
    this.#server = server;
    this.#config = config;
    this.configKey = normalizeCliChatConfig(config);
    this.#mask = createKeyMask(route.apiKey);
    this.#renewProxyTarget(undefined);
    const isOwn = server.config.agent === 'own';
    const executable = isOwn ? builtInProgram : (findOutsideAgent(process.env) ?? 'claude');
    const isBare = route.apiKey !== '';
    console.log(
      `[cli-chat] spawn command=${basename(executable)} appId=${appId ?? '-'} cwd=${cwd} bare=${isBare ? 'yes' : 'no'}`,
    );
    this.#agent = startAgentProcess({
      executable,
      cwd,
      resume,
      isBare,
      env: buildCliChatEnv(server, config, this.#proxied),
      additionalDirectories: isBare ? [cwd] : [],
      // The built-in agent has the provider's own model name in its route.
      model: isOwn ? undefined : route.model,
    });
    this.ended = this.#readMessages();
  }

  get isAlive(): boolean {
    return this.#agent.isRunning && !this.#isStopping;
  }

  get isBusy(): boolean {
    return this.#turn !== undefined;
  }

  startTurn(turn: Turn, prompt: string): void {
    const started = { ...turn, mapper: new EventMapper() };
    this.#turn = started;
    if (this.#renewProxyTarget(turn.runId)) {
      const { host = null } = URL.parse(this.#config.route.baseUrl) ?? {};
      const data = { kind: 'anthropic_compat_proxy_enabled', host };
      turn.deliver({ event: 'health_event', data });
    }
    this.#agent.send(prompt).catch((error) => {
      // If the process has exited, its exit report ends the turn with a better message.
      if (this.#turn !== started || !this.#agent.isRunning) return;
      const t = createDirectChatTranslator(turn.locale);
      const message = t('chat.notSent', { reason: messageOf(error) });
      this.#endTurn({ event: 'error', data: { message } });
    });
  }

  /** False unless this session is serving the run. An agent that ignores it is stopped. */
  interrupt(runId: string): boolean {
    if (this.#turn?.runId !== runId) return false;
    this.#agent.interrupt();
    this.#turn.interruptTimer ??= setTimeout(() => this.stop(), interruptGraceMs).unref();
    return true;
  }

  stop(): void {
    this.#isStopping = true;
    this.#agent.stop();
  }

  /** The process keeps its credential, so each turn registers the same token again. */
  #renewProxyTarget(runId: string | undefined): boolean {
    const { config, proxy } = this.#server;
    const { apiKey, baseUrl, upstreamModel, model } = this.#config.route;
    if (config.agent === 'own' || !apiKey || !shouldUseAnthropicCompatProxy(baseUrl)) return false;
    this.#proxied = proxy.createAnthropicCompatProxyTarget({
      apiKey,
      baseUrl,
      runId,
      token: this.#proxied?.token,
      model: upstreamModel || model,
    });
    return true;
  }

  async #readMessages(): Promise<void> {
    const { appId, cwd, route } = this.#config;
    for await (const message of this.#agent) {
      noteReads(message, cwd);
      const runId = this.#turn?.runId;
      if (message.type === 'result') recordSdkUsage(message, { runId, appId, route });
      for (const draft of this.#turn?.mapper.map(message) ?? []) {
        if (draft.event === 'cli_session') this.#recordConversation(draft.data.sessionId);
        if (draft.event === 'cli_done') this.#endTurn(draft);
        else this.#turn?.deliver(this.#mask(draft));
      }
    }
    const exit = await this.#agent.exited;
    this.#endTurn(
      this.#turn?.interruptTimer
        ? { event: 'aborted', data: { reason: 'interrupted' } }
        : { event: 'error', data: { message: describeExit(exit, this.#turn?.locale) } },
    );
  }

  #endTurn(end: RunEventDraft): void {
    const turn = this.#turn;
    this.#turn = undefined;
    clearTimeout(turn?.interruptTimer);
    turn?.deliver(this.#mask(end));
  }

  /** If this write fails, the turn goes on, but the conversation cannot be resumed. */
  #recordConversation(providerSessionId: string | null | undefined): void {
    if (!providerSessionId) return;
    const { runStore } = this.#server;
    const { appId, cwd } = this.#config;
    const runId = this.#turn?.runId;
    try {
      runStore.writeSession('cli', appId, {
        providerSessionId,
        cwd,
        configHash: this.configKey,
        workspaceGeneration: getWorkspaceGeneration(cwd),
        lastRunId: runId ?? null,
      });
      const live = { providerSessionId, providerProcessLive: true };
      if (runId) runStore.upsertRun(runId, { ...live, status: 'agent_running' });
    } catch (error) {
      console.warn(`[cli-chat] the conversation was not recorded: ${messageOf(error)}`);
    }
  }
}

function describeExit({ code, startError, stderr }: AgentExit, locale: Locale = 'zh'): string {
  const t = createDirectChatTranslator(locale);
  if (startError) return t('chat.notStarted', { reason: messageOf(startError) });
  const output = sanitizeLogContent(stderr.trim()).split('\n').slice(-stderrTailLines).join('\n');
  const facts = { code: `${code}`, output };
  return output ? t('chat.exitedWith', facts) : t('chat.exited', facts);
}
