// The Noise Protocol Framework (revision 34) with X25519, ChaCha20-Poly1305 and BLAKE2b.
import { chacha20poly1305 } from '@noble/ciphers/chacha.js';
import { x25519 } from '@noble/curves/ed25519.js';
import { blake2b } from '@noble/hashes/blake2.js';
import { hkdf } from '@noble/hashes/hkdf.js';
import { concatBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { viewOf } from './frame.ts';

export const KEY_LEN = 32;
const MAC_LEN = 16;
const HASH_LEN = 64;
const EMPTY: Uint8Array = new Uint8Array();

/** A key to send, or a key agreement: the initiator's key, then the responder's. */
type Token = 'e' | 's' | 'ee' | 'es' | 'se' | 'ss';

/** In each pattern the initiator knows the responder's static key, and writes first. */
const patterns = {
  XK: [
    ['e', 'es'],
    ['e', 'ee'],
    ['s', 'se'],
  ],
} satisfies Record<string, Token[][]>;

export interface KeyPair {
  publicKey: Uint8Array;
  secretKey: Uint8Array;
}

interface HandshakeOptions {
  pattern: keyof typeof patterns;
  staticKeyPair: KeyPair;
  /** The responder's key. The side that is given it is the initiator. */
  remoteStaticPublicKey?: Uint8Array;
  prologue?: Uint8Array;
}

export interface SplitPair {
  send: CipherState;
  receive: CipherState;
}

export const generateKeyPair = (secretKey: Uint8Array = x25519.utils.randomSecretKey()) => ({
  secretKey,
  publicKey: x25519.getPublicKey(secretKey),
});

class CipherState {
  nonce = 0;
  readonly #key: Uint8Array;

  constructor(key: Uint8Array) {
    this.#key = key.slice(0, KEY_LEN);
  }

  /** Unlike the framework's operation, these two leave it to the caller to advance the nonce. */
  encryptWithAd(ad: Uint8Array, plaintext: Uint8Array): Uint8Array {
    return this.#cipher(ad, this.nonce).encrypt(plaintext);
  }

  decryptWithAd(ad: Uint8Array, ciphertext: Uint8Array, nonce = this.nonce): Uint8Array {
    return this.#cipher(ad, nonce).decrypt(ciphertext);
  }

  #cipher(ad: Uint8Array, nonce: number) {
    const bytes = new Uint8Array(12);
    viewOf(bytes).setBigUint64(4, BigInt(nonce), true);
    return chacha20poly1305(this.#key, bytes, ad);
  }
}

export class Handshake {
  readonly #isInitiator: boolean;
  readonly #messages: Token[][];
  readonly #local: Record<string, KeyPair>;
  readonly #remote: Record<string, Uint8Array | undefined>;
  #hash: Uint8Array = new Uint8Array(HASH_LEN);
  #chainingKey: Uint8Array;
  #cipher: CipherState | undefined;
  /** Set while a message is being read, and for good if that fails. */
  #isUnverified = false;

  constructor({ pattern, staticKeyPair, remoteStaticPublicKey, prologue }: HandshakeOptions) {
    this.#isInitiator = remoteStaticPublicKey !== undefined;
    this.#messages = [...patterns[pattern]];
    this.#local = { s: staticKeyPair, e: generateKeyPair() };
    this.#remote = { s: remoteStaticPublicKey };
    this.#hash.set(utf8ToBytes(`Noise_${pattern}_25519_ChaChaPoly_BLAKE2b`));
    this.#chainingKey = this.#hash;
    this.#mixHash(prologue ?? EMPTY);
    this.#mixHash(remoteStaticPublicKey ?? staticKeyPair.publicKey);
  }

  writeMessage(payload = EMPTY): Uint8Array {
    const parts: Uint8Array[] = [];
    for (const token of this.#nextMessage()) {
      if (token === 'e') parts.push(this.#mixHash(this.#local.e.publicKey));
      else if (token === 's') parts.push(this.#encryptAndHash(this.#local.s.publicKey));
      else this.#mixAgreement(token);
    }
    return concatBytes(...parts, this.#encryptAndHash(payload));
  }

  /** Returns the payload. */
  readMessage(message: Uint8Array): Uint8Array {
    const tokens = this.#nextMessage();
    this.#isUnverified = true;
    let offset = 0;
    const take = (length: number) => {
      offset += length;
      if (offset > message.length) throw new Error('the message is too short');
      return new Uint8Array(message.subarray(offset - length, offset));
    };
    for (const token of tokens) {
      const sealedKeyLength = KEY_LEN + (this.#cipher ? MAC_LEN : 0);
      if (token === 'e') this.#remote.e = this.#mixHash(take(KEY_LEN));
      else if (token === 's') this.#remote.s = this.#decryptAndHash(take(sealedKeyLength));
      else this.#mixAgreement(token);
    }
    const payload = this.#decryptAndHash(message.subarray(offset));
    this.#isUnverified = false;
    return payload;
  }

  mixKeyAndHash(material: Uint8Array): void {
    const [chainingKey, hashed, key] = this.#derive(material);
    this.#chainingKey = chainingKey;
    this.#mixHash(hashed);
    this.#cipher = new CipherState(key);
  }

  split(): SplitPair {
    if (this.#messages.length > 0 || this.#isUnverified)
      throw new Error('the handshake is not complete');
    const [first, second] = this.#derive(EMPTY).map((key) => new CipherState(key));
    return this.#isInitiator ? { send: first, receive: second } : { send: second, receive: first };
  }

  #nextMessage(): Token[] {
    const tokens = this.#messages.shift();
    if (!tokens || this.#isUnverified) throw new Error('the handshake is over');
    return tokens;
  }

  #mixAgreement(token: Token): void {
    const [local, remote] = this.#isInitiator ? [...token] : [...token].reverse();
    const secret = x25519.getSharedSecret(
      this.#local[local].secretKey,
      this.#remote[remote] ?? EMPTY,
    );
    const [chainingKey, key] = this.#derive(secret);
    this.#chainingKey = chainingKey;
    this.#cipher = new CipherState(key);
  }

  #derive(material: Uint8Array): Uint8Array[] {
    const output = hkdf(blake2b, material, this.#chainingKey, EMPTY, 3 * HASH_LEN);
    return [0, 1, 2].map((at) => output.slice(at * HASH_LEN, (at + 1) * HASH_LEN));
  }

  #mixHash(data: Uint8Array): Uint8Array {
    this.#hash = blake2b(concatBytes(this.#hash, data));
    return data;
  }

  #encryptAndHash(plaintext: Uint8Array): Uint8Array {
    if (!this.#cipher) return this.#mixHash(plaintext);
    const ciphertext = this.#cipher.encryptWithAd(this.#hash, plaintext);
    this.#cipher.nonce++;
    return this.#mixHash(ciphertext);
  }

  #decryptAndHash(ciphertext: Uint8Array): Uint8Array {
    if (!this.#cipher) return this.#mixHash(ciphertext);
    const plaintext = this.#cipher.decryptWithAd(this.#hash, ciphertext);
    this.#cipher.nonce++;
    this.#mixHash(ciphertext);
    return plaintext;
  }
}
