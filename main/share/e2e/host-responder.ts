// The host's half of the encrypted channel.
import { hkdfSync } from 'node:crypto';
import { resolveDesktopMachineId } from './machine-id.ts';
import { generateKeyPair, Handshake, KEY_LEN } from './noise.ts';
import { Transport } from './transport.ts';

const deriveKey = (secret: string, salt: string, label: string) =>
  new Uint8Array(hkdfSync('sha256', secret, salt, `kivostrell-share ${label} v1`, KEY_LEN));

/** One token always gives the same keys on one machine. Rejects when there is no machine id. */
export async function deriveShareKeys(shareToken: string, getMachineId = resolveDesktopMachineId) {
  return {
    staticKeyPair: generateKeyPair(deriveKey(await getMachineId(), shareToken, 'host key')),
    psk: deriveKey(shareToken, '', 'psk'),
  };
}

/** Answers a visitor's first message. Throws, as `finish` does, when a message is not authentic. */
export function acceptVisitor(
  { staticKeyPair, psk }: Awaited<ReturnType<typeof deriveShareKeys>>,
  message1: Uint8Array,
) {
  const handshake = new Handshake({ pattern: 'XK', staticKeyPair });
  handshake.readMessage(message1);
  const message2 = handshake.writeMessage();
  handshake.mixKeyAndHash(psk);
  return {
    message2,
    finish(message3: Uint8Array): Transport {
      handshake.readMessage(message3);
      return new Transport(handshake.split());
    },
  };
}
