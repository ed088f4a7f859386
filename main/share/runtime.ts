// Keeps the tunnel to the relay and the list of shares. This list alone decides who is served: when
// a share ends its visitors are cut off here, whatever the relay does.
import { once } from 'node:events';
import type { Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Duplex } from 'node:stream';
import { setTimeout as sleep } from 'node:timers/promises';
import { findProxyAgent } from '@kivostrell/kivoagent/model/proxy';
import { HostClient, pipeStreamToLocalHttp } from '@kivostrell/share-relay/host-client';
import type {
  ShareHostState,
  ShareRegistration,
  ShareRegistrationOptions,
  ShareTokenRotation,
} from '../../contracts/ipc/share.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { sanitizeAppId } from '../app-home/app-paths.ts';
import {
  type ActiveShare,
  disconnectVisitors,
  hasExpired,
  PinBudget,
  toRegistration,
} from './active-share.ts';
import { CONCURRENCY_503_RESPONSE, createConcurrencyGate } from './concurrency-gate.ts';
import { buildTunnelHttpOrigin, type ShareHostConfig } from './config.ts';
import { ControlPlane } from './control-plane.ts';
import { type ShareAudit, VisitorStorage } from './databases.ts';
import { createFileServer } from './file-server.ts';
import type { IssuedCodes } from './issued-codes.ts';
import { buildLanUrl, buildWanUrl, isWildcardAddress } from './links.ts';
import { announceNewCopy } from './rpc/announcements.ts';
import { routeIncomingStream } from './rpc/stream-router.ts';
import { readSharingLimits } from './shared-app.ts';

const SWEEP_MS = 1000;
/** How long the first use waits for the tunnel before it goes on as "connecting". */
const CONNECT_WAIT_MS = 3000;
const FIRST_RESTORE_WAIT_MS = 1000;
const LAST_RESTORE_WAIT_MS = 60_000;
/** Relay streams take their permit before their app is known. */
const PENDING_APP = '__pending__';

interface ShareHostRuntimeDeps {
  issuedCodes: IssuedCodes;
  audit?: ShareAudit;
  /** The state or a share has changed. */
  onChange?(): void;
}

export class ShareHostRuntime {
  readonly #config: ShareHostConfig;
  readonly #deps: ShareHostRuntimeDeps;
  readonly #bind: string;
  readonly #relay: ControlPlane;
  readonly #gate = createConcurrencyGate();
  readonly #fileServer: Server;
  readonly #client: HostClient;
  readonly #storage = new VisitorStorage();
  readonly #shares = new Map<string, ActiveShare>();
  /** The latest registration in flight for each app. Removing it cancels that registration. */
  readonly #registering = new Map<string, symbol>();
  /** Identifies the present connection to the relay. */
  #connection: symbol | undefined;
  #state: ShareHostState = 'idle';
  #sweepTimer: NodeJS.Timeout | undefined;

  constructor(config: ShareHostConfig, deps: ShareHostRuntimeDeps) {
    this.#config = config;
    this.#deps = deps;
    this.#bind = config.localHostBind ?? '127.0.0.1';
    this.#relay = new ControlPlane(config);
    this.#fileServer = createFileServer({
      findShare: this.#findShare,
      gate: this.#gate,
      publicOrigin: config.publicOrigin,
    });
    this.#client = new HostClient({
      tunnelUrl: config.tunnelUrl,
      hostId: config.hostId,
      getToken: () => this.#relay.renewHostToken(),
      findAgent: () => findProxyAgent(new URL(buildTunnelHttpOrigin(config.tunnelUrl))),
      onStream: (stream) => this.#acceptStream(stream),
      onConnect: () => void this.#syncRelay(),
      onDisconnect: (reason) => {
        this.#connection = undefined;
        if (this.#state !== 'offline') console.warn('[share-host] offline:', messageOf(reason));
        this.#setState('offline');
      },
    });
  }

  /** Without a relay it resolves as "offline" and keeps trying. Rejects when it cannot listen. */
  async start(): Promise<void> {
    this.#setState('connecting');
    try {
      await once(this.#fileServer.listen(this.#config.localHostPort ?? 0, this.#bind), 'listening');
    } catch (error) {
      this.#setState('error');
      throw error;
    }
    this.#sweepTimer = setInterval(() => this.#sweep(), SWEEP_MS).unref();
    await new Promise<void>((resolve) => {
      setTimeout(resolve, CONNECT_WAIT_MS).unref();
      this.#client.connect().then(resolve);
    });
  }

  /** Ends every share without waiting for the relay. What it misses, it is told at the next start. */
  async stop(): Promise<void> {
    this.#setState('idle');
    this.#connection = undefined;
    clearInterval(this.#sweepTimer);
    this.#registering.clear();
    for (const share of this.#shares.values()) {
      this.#drop(share);
      // Visitors would read that this computer is offline, and try again for as long as a day.
      void this.#revokeCode(share.shortcode);
    }
    this.#client.close();
    const closed = new Promise((resolve) => this.#fileServer.close(resolve));
    this.#fileServer.closeAllConnections();
    await closed;
  }

  /** For a tunnel that is probably dead. The shares go on. */
  reconnect(): void {
    this.#client.reconnect();
  }

  getState(): ShareHostState {
    return this.#state;
  }

  getLocalPort(): number {
    return (this.#fileServer.address() as AddressInfo | null)?.port ?? 0;
  }

  getRegistrations(): ShareRegistration[] {
    return [...this.#shares.values()].filter((share) => !hasExpired(share)).map(toRegistration);
  }

  /** An earlier share of the app ends once the new one exists. */
  async registerApp(
    appId: string,
    { shareMode, ttlMs, pin }: ShareRegistrationOptions = {},
  ): Promise<ShareRegistration> {
    if (this.#state === 'idle') throw new Error('share-host-runtime: the host is not running');
    // Two ids that differ only in replaced characters would be two shares of one app.
    if (sanitizeAppId(appId) !== appId || /^\.*$/.test(appId)) {
      throw new Error(`share-host-runtime: invalid app id ${JSON.stringify(appId)}`);
    }
    const attempt = Symbol();
    this.#registering.set(appId, attempt);
    const grant = await this.#relay.register({ appPath: `/${appId}/`, ttlMs });
    this.#deps.issuedCodes.add(grant.shortcode);
    if (this.#registering.get(appId) !== attempt) {
      await this.#revokeCode(grant.shortcode);
      throw new Error('share-host-runtime: the share was stopped before it began');
    }
    const { concurrencyLimit, ...limits } = readSharingLimits(appId);
    void this.revokeApp(appId);
    this.#gate.setAppLimit(appId, concurrencyLimit);
    const share: ActiveShare = {
      ...grant,
      // A relay whose clock is ahead must not lengthen the share.
      expiresAt: Math.min(grant.expiresAt, Date.now() + Math.ceil(ttlMs ?? Infinity)),
      appId,
      link: {
        lan: buildLanUrl(this.#bind, this.getLocalPort(), grant.shortcode),
        wan: buildWanUrl(this.#config.publicOrigin, grant.shortcode),
      },
      shareMode,
      pin,
      pinBudget: new PinBudget(),
      ...limits,
      visitors: new Set(),
      copies: [],
      savingCopy: 0,
      downloads: new Set(),
      pages: new Map(),
    };
    this.#shares.set(appId, share);
    this.#deps.onChange?.();
    return toRegistration(share);
  }

  /** The share has ended by the time this returns its promise. Never rejects. */
  async revokeApp(appId: string): Promise<{ closedConnections: number }> {
    this.#registering.delete(appId);
    const share = this.#shares.get(appId);
    if (!share) return { closedConnections: 0 };
    const closedHere = this.#drop(share);
    return { closedConnections: Math.max(closedHere, await this.#revokeCode(share.shortcode)) };
  }

  async revokeAllApps(): Promise<string[]> {
    this.#registering.clear();
    const appIds = [...this.#shares.keys()];
    await Promise.all(appIds.map((appId) => this.revokeApp(appId)));
    return appIds;
  }

  /** Undefined when the app is not shared or the relay refuses. */
  async renewApp(appId: string, extendMs?: number): Promise<ShareRegistration | undefined> {
    const share = this.#shares.get(appId);
    if (!share || hasExpired(share)) return undefined;
    const grant = await this.#relay.renew(share.shortcode, extendMs).catch(() => undefined);
    if (!grant || this.#shares.get(appId) !== share) return undefined;
    share.expiresAt = Math.min(grant.expiresAt, share.expiresAt + Math.ceil(extendMs ?? Infinity));
    this.#deps.onChange?.();
    return toRegistration(share);
  }

  async rotateShareToken(appId: string): Promise<ShareTokenRotation> {
    const share = this.#shares.get(appId);
    if (!share) throw new Error(`share-host-runtime: ${appId} is not registered`);
    const rotation = this.#relay.rotateToken(share.shortcode).catch(async (error) => {
      // Perhaps only the reply was lost, and the relay now refuses the token that our pages carry.
      await this.#registerAgain(share);
      throw error;
    });
    const { shareToken, closedConnections } = await rotation;
    share.shareToken = shareToken;
    disconnectVisitors(share);
    this.#deps.onChange?.();
    return { shortcode: share.shortcode, shareToken, closedConnections };
  }

  readonly #findShare = (shortcode: string): ActiveShare | undefined => {
    const share = this.#shares.values().find((one) => one.shortcode === shortcode);
    return share && !hasExpired(share) ? share : undefined;
  };

  #acceptStream(stream: Duplex): void {
    const permit = this.#gate.tryAcquire(PENDING_APP);
    if (!permit) {
      stream.write(CONCURRENCY_503_RESPONSE);
      stream.destroy(new Error('concurrency: host limit reached'));
      return;
    }
    stream.once('close', permit.release);
    const deps = { findShare: this.#findShare, storage: this.#storage, audit: this.#deps.audit };
    const host = isWildcardAddress(this.#bind) ? '127.0.0.1' : this.#bind;
    routeIncomingStream(stream, deps, () =>
      pipeStreamToLocalHttp(stream, { host, port: this.getLocalPort() }),
    );
  }

  /**
   * After every connection: the relay may have restarted, or have missed a revocation. The host is
   * online only when all links work again.
   */
  async #syncRelay(): Promise<void> {
    const connection = Symbol();
    this.#connection = connection;
    let lost = [...this.#shares.values()];
    if (lost.length > 0) this.#setState('connecting');
    let waitMs = FIRST_RESTORE_WAIT_MS;
    while (true) {
      const failed: ActiveShare[] = [];
      for (const share of lost) if (!(await this.#registerAgain(share))) failed.push(share);
      lost = failed;
      if (this.#connection !== connection) return;
      if (lost.length === 0) this.#setState('online');
      // A link that cannot be restored must not keep the ended ones alive.
      await this.#revokeEndedShares();
      if (lost.length === 0) return;
      await sleep(waitMs, undefined, { ref: false });
      if (this.#connection !== connection) return;
      waitMs = Math.min(waitMs * 2, LAST_RESTORE_WAIT_MS);
    }
  }

  async #revokeEndedShares(): Promise<void> {
    for (const shortcode of this.#deps.issuedCodes.list()) {
      if (!this.#findShare(shortcode)) await this.#revokeCode(shortcode);
    }
  }

  /** False if it should be tried again. */
  async #registerAgain(lost: ActiveShare): Promise<boolean> {
    const { appId, shortcode, shareToken, expiresAt } = lost;
    if (!this.#findShare(shortcode)) return true;
    const ttlMs = expiresAt - Date.now();
    try {
      await this.#relay.register({ appPath: `/${appId}/`, shortcode, shareToken, ttlMs });
      // The share may have been revoked meanwhile, and now exist at the relay again.
      this.#deps.issuedCodes.add(shortcode);
      return true;
    } catch (error) {
      console.warn(`[share-host] the link of ${appId} was not restored:`, messageOf(error));
      if (!messageOf(error).includes('shortcode_unavailable')) return false;
      // Don't list a link that will never work again.
      const share = this.#findShare(shortcode);
      if (share) this.#drop(share);
      return true;
    }
  }

  /** Returns the number of visitors that the relay cut off. A failure is retried on reconnection. */
  async #revokeCode(shortcode: string): Promise<number> {
    try {
      const closedConnections = await this.#relay.revoke(shortcode);
      this.#deps.issuedCodes.delete(shortcode);
      return closedConnections;
    } catch (error) {
      // It is normal to quit without a network.
      if (this.#state !== 'idle') {
        console.warn('[share-host] the relay still holds an ended share:', messageOf(error));
      }
      return 0;
    }
  }

  #sweep(): void {
    for (const share of this.#shares.values()) {
      if (hasExpired(share)) {
        this.#drop(share);
        void this.#revokeCode(share.shortcode);
      } else if (share.visitors.size > 0) {
        announceNewCopy(share);
      }
    }
  }

  /** Returns the number of visitors that were cut off. */
  #drop(share: ActiveShare): number {
    this.#shares.delete(share.appId);
    const count = disconnectVisitors(share);
    for (const download of share.downloads) download.destroy();
    this.#storage.close(share.appId);
    this.#deps.onChange?.();
    return count;
  }

  #setState(state: ShareHostState): void {
    if (state === this.#state) return;
    this.#state = state;
    this.#deps.onChange?.();
  }
}
