// The visitor's half of the encrypted channel, and the entry of the bundle that pages load.
import { messageOf } from '../../../contracts/message-of.ts';
import { generateKeyPair, Handshake, KEY_LEN, type KeyPair } from './noise.ts';
import { createVisitorReplayStrategy } from './replay-window.ts';
import { Transport } from './transport.ts';

const VISITOR_PROTOCOL_NAME = 'Noise_XKpsk2_25519_ChaChaPoly_BLAKE2b';
/** Changes only when the wire format does. */
const VISITOR_NOISE_INIT_VERSION = '1.0.0';
const NAMESPACE = '__kivostrellShareE2E';

export interface VisitorNoiseConfig {
  /** The host accepts any key, so a fresh one per page will do. */
  staticKeyPair: KeyPair;
  remoteStaticPublicKey: Uint8Array;
  psk: Uint8Array;
  prologue?: Uint8Array;
  slidingWindowSize?: number;
}

type VisitorHandshakeState = 'init' | 'sent-msg1' | 'received-msg2' | 'established' | 'failed';

class VisitorHandshakeError extends Error {
  override name = 'VisitorHandshakeError';
  stage: string;
  constructor(stage: string, message: string) {
    super(message);
    this.stage = stage;
  }
}

const backends = { Handshake, generateKeyPair };
export const loadNoiseBackends = async () => backends;

export function createVisitorNoiseClient(noise: typeof backends, config: VisitorNoiseConfig) {
  validateConfig(config);
  const replay = createVisitorReplayStrategy(config.slidingWindowSize);
  const handshake = new noise.Handshake({ ...config, pattern: 'XK' });
  let state: VisitorHandshakeState = 'init';
  let transport: Transport | undefined;

  function fail(stage: string, reason = `not allowed in state ${state}`): never {
    state = 'failed';
    throw new VisitorHandshakeError(stage, `${stage}: ${reason}`);
  }
  function step<Result>(
    stage: string,
    [from, to]: [VisitorHandshakeState, VisitorHandshakeState],
    run: () => Result,
  ): Result {
    if (state !== from) fail(stage);
    try {
      const result = run();
      state = to;
      return result;
    } catch (error) {
      return fail(stage, messageOf(error));
    }
  }
  const established = (stage: string) => (state === 'established' && transport) || fail(stage);

  return {
    protocolName: VISITOR_PROTOCOL_NAME,
    get state() {
      return state;
    },
    writeMsg1: () => step('writeMsg1', ['init', 'sent-msg1'], () => handshake.writeMessage()),
    readMsg2: (message: Uint8Array) =>
      step('readMsg2', ['sent-msg1', 'received-msg2'], () => {
        handshake.readMessage(message);
        // After the payload, unlike the framework's own psk2; the host does the same.
        handshake.mixKeyAndHash(config.psk);
      }),
    writeMsg3: () =>
      step('writeMsg3', ['received-msg2', 'established'], () => {
        const message = handshake.writeMessage();
        transport = new Transport(handshake.split(), replay);
        return message;
      }),
    getSplitForDiagnostics: () => transport?.split,
    encryptFrame: (plaintext: Uint8Array) => established('encryptFrame').encryptFrame(plaintext),
    decryptFrame: (frame: Uint8Array) => established('decryptFrame').decryptFrame(frame),
  };
}

function validateConfig(config: VisitorNoiseConfig): void {
  const requireBytes = (field: string, value: unknown, length?: number) => {
    if (!(value instanceof Uint8Array)) {
      throw new VisitorHandshakeError('init', `${field}: must be a byte array`);
    }
    if (length === undefined || value.length === length) return;
    const message = `${field}: expected ${length} bytes, got ${value.length}`;
    throw new VisitorHandshakeError('init', message);
  };
  requireBytes('staticKeyPair.publicKey', config.staticKeyPair?.publicKey, KEY_LEN);
  requireBytes('staticKeyPair.secretKey', config.staticKeyPair?.secretKey, KEY_LEN);
  requireBytes('remoteStaticPublicKey', config.remoteStaticPublicKey, KEY_LEN);
  requireBytes('psk', config.psk, KEY_LEN);
  if (config.prologue !== undefined) requireBytes('prologue', config.prologue);
}

/** The first installation wins, and the page's own scripts cannot replace it. */
export function installVisitorShareE2E(target: Record<string, unknown>): void {
  if (target[NAMESPACE]) return;
  const value = Object.freeze({
    createClient: createVisitorNoiseClient,
    loadBackends: loadNoiseBackends,
    version: VISITOR_NOISE_INIT_VERSION,
  });
  const locked = { value, writable: false, configurable: false, enumerable: false };
  if (!Reflect.defineProperty(target, NAMESPACE, locked)) target[NAMESPACE] = value;
}
