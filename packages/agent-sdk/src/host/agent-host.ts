// Serves agent sessions to pages, and decides which frame may use which session.
import type { ToolRouter } from '@kivostrell/kivoagent';
import { DesktopIpcHost } from '../transport/ipc-host.ts';
import { HostSession } from './host-session.ts';
import type { AgentHostOptions, AgentPeer } from './interface.ts';
import { parseRequest } from './requests.ts';
import { createToolRouter } from './tool-router.ts';

const maxSessionsPerApp = 50;

export class AgentHost {
  /** Install it in the engine. It offers nothing to runs that this host did not start. */
  readonly toolRouter: ToolRouter;
  readonly #options: AgentHostOptions;
  readonly #transport: DesktopIpcHost<AgentPeer>;
  readonly #sessions = new Map<string, HostSession>();

  constructor(options: AgentHostOptions) {
    this.#options = options;
    this.toolRouter = createToolRouter(options);
    this.#transport = new DesktopIpcHost({
      windowSize: options.windowSize,
      stallTimeoutMs: options.stallTimeoutMs,
      handleRequest: (peer, method, params) => this.#handle(peer, method, params),
      maySubscribe: (peer, sessionId) => this.#find(peer, sessionId) !== undefined,
    });
  }

  receive(peer: AgentPeer, message: unknown): void {
    this.#transport.receive(peer, message);
  }

  /** Ends an app's runs and closes its sessions. */
  async closeSessions(appId: string): Promise<void> {
    const sessions = this.#sessionsOf(appId);
    for (const { id } of sessions) this.#sessions.delete(id);
    await Promise.all(sessions.map((session) => session.abortAllRuns()));
    for (const { id } of sessions) this.#transport.forget(id);
  }

  async #handle(peer: AgentPeer, name: string, rawParams: unknown): Promise<unknown> {
    const { method, params } = parseRequest(name, rawParams);
    if (method === 'session.open') return (await this.#open(peer, params)).snapshot();
    const session = this.#require(peer, params.sessionId);
    switch (method) {
      case 'session.snapshot':
        return session.snapshot();
      case 'session.send':
        await this.#options.checkAccess(session.appId, ownerOf(peer));
        if (!params.message.trim() && params.attachments.length === 0) {
          throw new Error('BAD_REQUEST: the message is empty');
        }
        if (ownerOf(peer) === 'app' && params.attachedPaths.length > 0) {
          throw new Error('FORBIDDEN: only the user can attach files');
        }
        return { runId: session.send(params) };
      case 'session.restart':
        return session.restart();
      case 'session.abort':
        return session.abortRun(params.runId);
      case 'tool.register':
        return session.registerTool(peer, params.tool);
      case 'tool.result':
        return session.settleInvocation(params.invokeId, params.result);
    }
  }

  /** An app's page gets sessions of its own app only, and never one of the shell's. */
  async #open(peer: AgentPeer, wanted: { appId?: string | undefined; name: string }) {
    const owner = ownerOf(peer);
    const appId = owner === 'shell' ? wanted.appId : peer.appId;
    if (!appId || appId !== (wanted.appId ?? appId)) {
      throw new Error('FORBIDDEN: a page can only open sessions of its own app');
    }
    await this.#options.checkAccess(appId, owner);
    const name = `${owner}-${wanted.name}`;
    const id = `${appId}:${name}`;
    if (!this.#sessions.has(id)) {
      if (owner === 'app' && this.#sessionsOf(appId).length >= maxSessionsPerApp) {
        throw new Error('TOO_MANY_SESSIONS: reuse an open session');
      }
      const record = { id, appId, name, owner };
      const publish = this.#transport.publish.bind(this.#transport);
      this.#sessions.set(id, new HostSession(record, this.#options, publish));
    }
    return this.#require(peer, id);
  }

  #require(peer: AgentPeer, sessionId: string): HostSession {
    const session = this.#find(peer, sessionId);
    if (!session) throw new Error(`SESSION_UNAVAILABLE: ${sessionId}`);
    return session;
  }

  /** An app's session is bound to the first frame that names it, until that frame is gone. */
  #find(peer: AgentPeer, sessionId: string): HostSession | undefined {
    const session = this.#sessions.get(sessionId);
    if (!session || ownerOf(peer) === 'shell') return session;
    if (session.owner !== 'app' || session.appId !== peer.appId) return undefined;
    // The first message loads this host. A page that is reloaded meanwhile must not keep the session.
    if (!peer.isAlive()) return undefined;
    if (session.frameId === undefined) {
      session.frameId = peer.frameId;
      peer.onGone(() => {
        session.frameId = undefined;
      });
    }
    if (session.frameId === peer.frameId) return session;
    console.warn('[agent-host] rejected session sender rebind', sessionId, peer.frameId);
    return undefined;
  }

  #sessionsOf(appId: string): HostSession[] {
    return [...this.#sessions.values()].filter((session) => session.appId === appId);
  }
}

const ownerOf = ({ kind }: AgentPeer) => (kind === 'shell' ? ('shell' as const) : ('app' as const));
