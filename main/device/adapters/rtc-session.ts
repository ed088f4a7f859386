// One WebRTC session. Until its PIN is verified, no data passes in either direction.
import { randomInt, randomUUID } from 'node:crypto';
import type { DataChannel, PeerConnection } from 'node-datachannel';
import { DeviceError } from '../../../contracts/app-bridge/device-result.ts';
import { audit } from '../audit-log.ts';
import type { DeviceCall } from '../device-call.ts';
import { EventQueue } from '../event-queue.ts';
import { extractFingerprintFromSdp, findPeer, rememberPeer } from './peer-trust.ts';

export interface Description {
  type: 'offer' | 'answer';
  sdp: string;
}

export const PIN_TTL_MS = 60_000;
const PIN_MAX_FAILURES = 5;
const SCTP_MAX_CHUNK = 60 * 1024;
const BACKPRESSURE_THRESHOLD = 1024 * 1024;
const BACKPRESSURE_LOW = 256 * 1024;

export class RtcSession {
  readonly info;
  readonly events: EventQueue;
  /** Aborts when the session is destroyed. */
  readonly life = new AbortController();
  readonly #connection: PeerConnection;
  readonly #channels = new Map<string, DataChannel>();
  readonly #gathered = Promise.withResolvers<void>();
  /** Announcements of the peer's channels that wait for the PIN; undefined after it. */
  #held: (() => void)[] | undefined = [];

  constructor(
    connection: PeerConnection,
    { appId, frame }: DeviceCall,
    params: { mode: Description['type']; transport: string; peer?: string | undefined },
  ) {
    this.#connection = connection;
    this.events = new EventQueue('rtc', frame);
    this.info = {
      sessionId: randomUUID(),
      appId,
      ...params,
      pin: `${randomInt(1_000_000)}`.padStart(6, '0'),
      pinExpiresAt: Date.now() + PIN_TTL_MS,
      pinFailures: 0,
      remoteFingerprint: undefined as string | undefined,
    };
    connection.onLocalCandidate((candidate, sdpMid) => this.emit('ice', { candidate, sdpMid }));
    connection.onGatheringStateChange((state) => state === 'complete' && this.#gathered.resolve());
    connection.onStateChange((state) => !this.#held && this.emit('connectionstate', { state }));
    connection.onDataChannel((channel) => {
      const handleId = randomUUID();
      this.#channels.set(handleId, channel);
      const announce = () => {
        this.emit('datachannel', { handleId, label: channel.getLabel() });
        this.#wire(handleId, channel);
      };
      if (this.#held) this.#held.push(announce);
      else announce();
    });
    // A description needs a channel to negotiate, and the app may open none before the PIN.
    this.#channels.set(
      randomUUID(),
      connection.createDataChannel('', { negotiated: true, id: 1000 }),
    );
  }

  get state(): string {
    if (this.#held) return 'pairing';
    const state = this.#connection.state();
    if (state === 'failed' || state === 'closed') return 'closed';
    return state === 'connected' ? state : 'connecting';
  }

  emit(event: string, data: object, bytes?: number): void {
    if (!this.life.signal.aborted)
      this.events.emit(event, { sessionId: this.info.sessionId, ...data }, bytes);
  }

  /** `PIN_EXPIRED` and `PIN_EXHAUSTED` mean that the session must be destroyed. */
  verifyPin(pin: string): { verified: true; warn?: string } {
    if (Date.now() > this.info.pinExpiresAt) {
      throw new DeviceError('PIN_EXPIRED', 'PIN TTL (60s) elapsed — session discarded', {
        nextActions: ['Create a new session with rtc.session.create'],
      });
    }
    if (pin !== this.info.pin) this.#refusePin();
    const sdp = this.#connection.remoteDescription()?.sdp ?? '';
    const hasChanged = this.#hasCertificateChanged(sdp);
    this.#trust(sdp);
    const held = this.#held ?? [];
    this.#held = undefined;
    this.emit('connectionstate', { state: this.state });
    for (const announce of held) announce();
    return { verified: true, ...(hasChanged && { warn: 'tofu_fingerprint_changed' }) };
  }

  /** Takes the peer's description, if any, and returns ours with all its candidates. */
  async exchange(remote?: Description): Promise<Description | null> {
    const { mode } = this.info;
    if (remote?.type === mode || (!remote && mode === 'answer')) {
      throw new DeviceError(
        'INVALID_ARGS',
        `A session in ${mode} mode needs the other kind of description`,
      );
    }
    if (remote && !this.#held && this.#hasCertificateChanged(remote.sdp)) {
      throw new DeviceError('TOFU_MISMATCH', "The peer's certificate has changed", {
        nextActions: [
          'Create a new session, and verify its PIN after the descriptions are exchanged',
        ],
      });
    }
    if (remote) this.#connection.setRemoteDescription(remote.sdp, remote.type);
    if (remote && !this.#held) this.#trust(remote.sdp);
    if (remote?.type === 'answer') return null;
    if (!this.#connection.localDescription()) this.#connection.setLocalDescription(mode);
    await this.#gathered.promise;
    this.life.signal.throwIfAborted();
    return { type: mode, sdp: this.#connection.localDescription()?.sdp ?? '' };
  }

  addCandidate(candidate: string, sdpMid: string): void {
    this.#connection.addRemoteCandidate(candidate, sdpMid);
  }

  openChannel(label: string, ordered: boolean): string {
    this.#assertVerified();
    const handleId = randomUUID();
    const channel = this.#connection.createDataChannel(label, { unordered: !ordered });
    this.#channels.set(handleId, channel);
    this.#wire(handleId, channel);
    return handleId;
  }

  send(handleId: string, bytes: Buffer): { queued: number; chunks: number } {
    const channel = this.channel(handleId);
    if (!channel.isOpen()) {
      const nextActions = ['Await channelOpen event before sending'];
      throw new DeviceError('INVALID_ARGS', 'Channel not open (state=connecting)', {
        retryable: true,
        nextActions,
      });
    }
    const buffered = channel.bufferedAmount();
    if (buffered > BACKPRESSURE_THRESHOLD) {
      this.emit('backpressure', { handleId, buffered });
      const nextActions = ['Wait for backpressureRelieved event, then retry send'];
      throw new DeviceError('BACKPRESSURE', `bufferedAmount ${buffered} > 1MB threshold`, {
        retryable: true,
        nextActions,
      });
    }
    for (let at = 0; at < bytes.length; at += SCTP_MAX_CHUNK) {
      channel.sendMessageBinary(Buffer.from(bytes.subarray(at, at + SCTP_MAX_CHUNK)));
    }
    return { queued: bytes.length, chunks: Math.ceil(bytes.length / SCTP_MAX_CHUNK) };
  }

  channel(handleId: string): DataChannel {
    this.#assertVerified();
    const channel = this.#channels.get(handleId);
    if (!channel) throw new DeviceError('UNKNOWN_HANDLE', `Handle ${handleId} gone`);
    return channel;
  }

  destroy(): void {
    this.life.abort();
    this.#gathered.resolve();
    for (const channel of this.#channels.values()) channel.close();
    this.#connection.close();
  }

  #wire(handleId: string, channel: DataChannel): void {
    channel.setBufferedAmountLowThreshold(BACKPRESSURE_LOW);
    channel.onBufferedAmountLow(() => this.emit('backpressureRelieved', { handleId }));
    channel.onClosed(
      () => this.#channels.delete(handleId) && this.emit('channelClose', { handleId }),
    );
    let isAnnounced = false;
    const announceOpen = () => {
      if (!isAnnounced) this.emit('channelOpen', { handleId });
      isAnnounced = true;
    };
    channel.onOpen(announceOpen);
    if (channel.isOpen()) announceOpen();
    channel.onMessage((message) => {
      const data = Buffer.from(message as string).toString('base64');
      this.emit('message', { handleId, data }, data.length);
    });
  }

  #assertVerified(): void {
    if (this.#held) throw new DeviceError('PIN_REQUIRED', 'Call rtc.session.verifyPin first');
  }

  #refusePin(): never {
    const failures = ++this.info.pinFailures;
    this.#audit('rtc_pin_wrong', { failures });
    if (failures < PIN_MAX_FAILURES) {
      throw new DeviceError(
        'PIN_WRONG',
        `Wrong PIN (${PIN_MAX_FAILURES - failures} attempts left)`,
        { retryable: true },
      );
    }
    this.#audit('rtc_pin_exhausted');
    throw new DeviceError('PIN_EXHAUSTED', `${PIN_MAX_FAILURES} wrong PINs — session destroyed`, {
      nextActions: ['Create a new session; suspect brute-force if this repeats'],
    });
  }

  #hasCertificateChanged(sdp: string): boolean {
    const { appId, peer } = this.info;
    const seen = extractFingerprintFromSdp(sdp);
    const stored = peer && findPeer(appId, peer)?.fingerprint;
    if (!seen || !stored || stored === seen) return false;
    this.#audit('rtc_tofu_mismatch', { peer, stored, seen });
    return true;
  }

  #trust(sdp: string): void {
    const { appId, peer } = this.info;
    const fingerprint = extractFingerprintFromSdp(sdp);
    if (!peer || !fingerprint) return;
    rememberPeer(appId, peer, fingerprint);
    this.info.remoteFingerprint = fingerprint;
  }

  #audit(action: string, details: object = {}): void {
    const { appId, sessionId } = this.info;
    audit({ category: 'rtc', action, appId, outcome: 'deny', meta: { sessionId, ...details } });
  }
}
