// Signs the release feed. Without a signature, whoever can write to the release folder could run
// code on every desktop; the private key never lies on that server.
import { createPrivateKey, createPublicKey, sign, verify } from 'node:crypto';
import type { UpdateInfo } from './feed.ts';

/** What decides which program runs. */
const signedPart = ({ version, files }: UpdateInfo) =>
  Buffer.from(JSON.stringify([version, files.map(({ url, sha512 }) => [url, sha512])]));

/** Takes an Ed25519 key in PEM. */
export const signFeed = (feed: UpdateInfo, privateKey: string): UpdateInfo => ({
  ...feed,
  signature: sign(null, signedPart(feed), createPrivateKey(privateKey)).toString('base64'),
});

/** In base64, as it is built into a package. */
export const publicKeyOf = (privateKey: string): string =>
  createPublicKey(privateKey).export({ type: 'spki', format: 'der' }).toString('base64');

export function isSignedBy(feed: UpdateInfo, publicKey: string): boolean {
  const { signature } = feed;
  if (typeof signature !== 'string') return false;
  const key = createPublicKey({
    key: Buffer.from(publicKey, 'base64'),
    type: 'spki',
    format: 'der',
  });
  return verify(null, signedPart(feed), key, Buffer.from(signature, 'base64'));
}
