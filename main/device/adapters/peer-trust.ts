// Trust on first use: the certificate that each WebRTC peer had when it was paired by PIN.
import { join } from 'node:path';
import { getUserDataDir } from '../../core/paths.ts';
import { audit } from '../audit-log.ts';
import { getSecureHmacKeySync } from '../keys.ts';
import { SignedFile } from '../signed-file.ts';

interface TofuRecord {
  version: 1;
  appId: string;
  peer: string;
  fingerprint: string;
  firstSeenAt: string;
  lastSeenAt: string;
  pinVerified: boolean;
}

let file: SignedFile<TofuRecord> | undefined;

function getFile(): SignedFile<TofuRecord> {
  const path = join(getUserDataDir(), 'tofu-certs.json');
  file ??= new SignedFile(path, getSecureHmacKeySync('tofu-store'), () =>
    audit({ category: 'tamper', action: 'tofu_store_tampered', outcome: 'deny' }),
  );
  return file;
}

export const findPeer = (appId: string, peer: string) =>
  getFile().records.find((one) => one.appId === appId && one.peer === peer);

export function rememberPeer(appId: string, peer: string, fingerprint: string): void {
  const known = findPeer(appId, peer);
  const lastSeenAt = new Date().toISOString();
  const firstSeenAt = known?.firstSeenAt ?? lastSeenAt;
  getFile().write([
    ...getFile().records.filter((one) => one !== known),
    { version: 1, appId, peer, fingerprint, firstSeenAt, lastSeenAt, pinVerified: true },
  ]);
}

export const forgetPeers = (appId: string) => getFile().remove((one) => one.appId === appId);

/** As upper-case byte pairs joined by colons. */
export function extractFingerprintFromSdp(sdp: string): string | undefined {
  const [, run] = /a=fingerprint:sha-256\s+([\da-fA-F:]+)/.exec(sdp) ?? [];
  return run?.replaceAll(':', '').toUpperCase().match(/..?/g)?.join(':');
}
