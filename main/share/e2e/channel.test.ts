import { createHash, randomBytes } from 'node:crypto';
import { createRequire } from 'node:module';
import { expect, test } from 'vitest';
import { derivePkHostCommitment, verifyPkHostCommitment } from './commitment.ts';
import { packVisitorFrame, unpackVisitorFrame } from './frame.ts';
import { acceptVisitor, deriveShareKeys } from './host-responder.ts';
import { generateKeyPair, Handshake } from './noise.ts';
import { createVisitorReplayStrategy } from './replay-window.ts';
import {
  createVisitorNoiseClient,
  loadNoiseBackends,
  type VisitorNoiseConfig,
} from './visitor-noise.ts';

const require = createRequire(import.meta.url);
const OtherNoise = require('noise-handshake');
const OtherCipher = require('noise-handshake/cipher');

const bytes = (text: string) => Buffer.from(text);
const hex = (digits: string) => Buffer.from(digits, 'hex');
const text = (data: Uint8Array) => Buffer.from(data).toString();
const hostKeys = await deriveShareKeys('token', async () => 'machine');
const backends = await loadNoiseBackends();

const newVisitor = (config: Partial<VisitorNoiseConfig> = {}) =>
  createVisitorNoiseClient(backends, {
    staticKeyPair: generateKeyPair(),
    remoteStaticPublicKey: hostKeys.staticKeyPair.publicKey,
    psk: hostKeys.psk,
    ...config,
  });

function connect(visitor = newVisitor()) {
  const { message2, finish } = acceptVisitor(hostKeys, visitor.writeMsg1());
  visitor.readMsg2(message2);
  return { visitor, host: finish(visitor.writeMsg3()) };
}

test.each([true, false])('XK agrees with another implementation (we initiate: %s)', (isFirst) => {
  const [staticKeyPair, prologue] = [generateKeyPair(), bytes('prologue')];
  const other = new OtherNoise('XK', !isFirst);
  other.initialise(prologue, Buffer.from(staticKeyPair.publicKey));
  const remoteStaticPublicKey = isFirst ? other.s.publicKey : undefined;
  const ours = new Handshake({ pattern: 'XK', staticKeyPair, remoteStaticPublicKey, prologue });
  for (const isOurTurn of [isFirst, !isFirst, isFirst]) {
    const payload = isOurTurn
      ? other.recv(Buffer.from(ours.writeMessage(bytes('payload'))))
      : ours.readMessage(other.send(bytes('payload')));
    expect(text(payload)).toBe('payload');
  }
  const { send, receive } = ours.split();
  const sent = Buffer.from(send.encryptWithAd(bytes('ad'), bytes('there')));
  expect(text(new OtherCipher(other.rx).decrypt(sent, bytes('ad')))).toBe('there');
  const answer = new OtherCipher(other.tx).encrypt(bytes('back'), bytes('ad'));
  expect(text(receive.decryptWithAd(bytes('ad'), answer))).toBe('back');
});

test('the pre-shared key and the frames are as another implementation computes them', () => {
  const other = new OtherNoise('XK', false);
  other.initialise(bytes(''));
  const visitor = newVisitor({ remoteStaticPublicKey: other.s.publicKey });
  other.recv(Buffer.from(visitor.writeMsg1()));
  visitor.readMsg2(other.send());
  other.mixKeyAndHash(Buffer.from(hostKeys.psk));
  other.recv(Buffer.from(visitor.writeMsg3()));
  const cipher = new OtherCipher(other.rx);
  for (const counter of ['00000000', '00000001']) {
    const ciphertext = cipher.encrypt(bytes('hi'), hex(counter));
    const frame = Buffer.from(visitor.encryptFrame(bytes('hi')));
    expect(frame).toEqual(Buffer.concat([hex(`0016${counter}`), ciphertext]));
  }
});

test('wrong keys and wrong order end the handshake for good', async () => {
  const { staticKeyPair } = await deriveShareKeys('token', async () => 'another machine');
  const misled = newVisitor({ remoteStaticPublicKey: staticKeyPair.publicKey });
  expect(() => connect(misled)).toThrow('invalid tag');
  expect(() => connect(newVisitor({ psk: randomBytes(32) }))).toThrow('invalid tag');
  expect(() => newVisitor({ psk: randomBytes(16) })).toThrow('psk: expected 32 bytes, got 16');
  for (const misuse of ['readMsg2', 'writeMsg3', 'encryptFrame'] as const) {
    const visitor = newVisitor();
    const { message2 } = acceptVisitor(hostKeys, visitor.writeMsg1());
    expect(() => visitor[misuse](randomBytes(48))).toThrow(misuse);
    expect(() => visitor.readMsg2(message2)).toThrow('not allowed in state failed');
  }
});

test('forged, replayed, stale and oversized frames are refused and leave the channel intact', () => {
  const { visitor, host } = connect();
  const frames = Array.from({ length: 66 }, (_, at) => host.encryptFrame(bytes(`${at}`)));
  const forged = frames[2].map((byte, at) => (at === 8 ? byte ^ 1 : byte));
  expect(() => visitor.decryptFrame(forged)).toThrow('failed authentication');
  expect([65, 2].map((at) => text(visitor.decryptFrame(frames[at])))).toEqual(['65', '2']);
  expect(() => visitor.decryptFrame(frames[2])).toThrow('expected 66 got 2 (within-window-replay)');
  expect(() => visitor.decryptFrame(frames[1])).toThrow('out-of-window-old');

  expect(() => visitor.encryptFrame(new Uint8Array(65516))).toThrow('65532 exceeds max 65531');
  const largest = visitor.encryptFrame(new Uint8Array(65515));
  expect([unpackVisitorFrame(largest).counter, host.decryptFrame(largest).length]).toEqual([
    0, 65515,
  ]);
});

test.each([
  [8, [100, 93, 92, 93, 101, 100], [100, 93, 101]],
  [1, [5, 5, 4, 6], [5, 6]],
  [1024, [0, 1023, 0, 1, 0xffffffff, 1023], [0, 1023, 1, 0xffffffff]],
  [0, [1, 0, 1, 3, 1], [0, 1]],
])('a window of %i, offered %j, accepts %j', (size, offered, accepted) => {
  const window = createVisitorReplayStrategy(size);
  const admit = (counter: number) => {
    const { accept } = window.check(counter);
    if (accept) window.commit(counter);
    return accept;
  };
  expect(offered.filter(admit)).toEqual(accepted);
});

test('the codec reads one frame of a stream and refuses malformed ones', () => {
  expect(unpackVisitorFrame(hex('000601020304aabb0004'))).toEqual({
    counter: 0x01020304,
    ciphertext: Uint8Array.of(0xaa, 0xbb),
    consumed: 8,
  });
  expect(() => unpackVisitorFrame(hex('00'))).toThrow('need 2 have 1');
  expect(() => unpackVisitorFrame(hex('000300000000'))).toThrow('mismatch (3)');
  expect(() => unpackVisitorFrame(hex('001000000001'))).toThrow('need 18 have 6');
  for (const counter of [-1, 1.5, 2 ** 32]) {
    expect(() => packVisitorFrame(counter, hex(''))).toThrow('out of uint32 range');
  }
});

test('only the canonical commitment to the host key passes', () => {
  const { publicKey } = hostKeys.staticKeyPair;
  const digest = createHash('blake2b512').update(publicKey).digest();
  const commitment = digest.subarray(0, 8).toString('base64url');
  expect(derivePkHostCommitment(publicKey)).toBe(commitment);
  verifyPkHostCommitment(publicKey, commitment);
  for (const [given, actual] of [
    ['AAAAAAAAAAA', commitment],
    [`${commitment}=`, commitment],
    ['!!!invalid!!!', '(invalid base64url input)'],
    ['AAAAAAAA', '(expected 8 bytes, got 6)'],
  ]) {
    expect(() => verifyPkHostCommitment(publicKey, given)).toThrow(`${given}, got ${actual}`);
  }
});
