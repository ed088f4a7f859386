// Either end of an established channel. A frame's counter is both its nonce and its associated data.
import { packVisitorFrame, unpackVisitorFrame, viewOf } from './frame.ts';
import type { SplitPair } from './noise.ts';
import {
  createVisitorReplayStrategy,
  type VisitorReplayRejection,
  type VisitorReplayStrategy,
} from './replay-window.ts';

class VisitorReplayError extends Error {
  override name = 'VisitorReplayError';
  expected: number;
  observed: number;
  rejection: VisitorReplayRejection;
  constructor(expected: number, observed: number, rejection: VisitorReplayRejection) {
    super(`visitor replay rejected: expected ${expected} got ${observed} (${rejection})`);
    this.expected = expected;
    this.observed = observed;
    this.rejection = rejection;
  }
}

class VisitorDecryptError extends Error {
  override name = 'VisitorDecryptError';
}

/** A refused frame, in either direction, changes nothing. */
export class Transport {
  readonly split: SplitPair;
  readonly #replay: VisitorReplayStrategy;

  constructor(split: SplitPair, replay = createVisitorReplayStrategy()) {
    this.split = split;
    this.#replay = replay;
  }

  encryptFrame(plaintext: Uint8Array): Uint8Array {
    const { send } = this.split;
    const frame = packVisitorFrame(send.nonce, send.encryptWithAd(adOf(send.nonce), plaintext));
    send.nonce++;
    return frame;
  }

  decryptFrame(frame: Uint8Array): Uint8Array {
    const { counter, ciphertext } = unpackVisitorFrame(frame);
    const verdict = this.#replay.check(counter);
    if (!verdict.accept) {
      throw new VisitorReplayError(this.#replay.getExpected(), counter, verdict.rejection);
    }
    let plaintext: Uint8Array;
    try {
      plaintext = this.split.receive.decryptWithAd(adOf(counter), ciphertext, counter);
    } catch {
      throw new VisitorDecryptError(`frame ${counter} failed authentication`);
    }
    this.#replay.commit(counter);
    return plaintext;
  }
}

function adOf(counter: number): Uint8Array {
  const bytes = new Uint8Array(4);
  viewOf(bytes).setUint32(0, counter);
  return bytes;
}
