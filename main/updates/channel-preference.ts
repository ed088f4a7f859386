import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { replaceFileSync } from '@kivostrell/node-kit/atomic-write';
import type { UpdateChannel } from '../../contracts/ipc/desktop-update.ts';
import { getUserDataDir } from '../core/paths.ts';

const getFile = () => join(getUserDataDir(), 'update-channel-pref.json');

export function readBetaChannelPref(): boolean {
  try {
    return JSON.parse(readFileSync(getFile(), 'utf8')).beta === true;
  } catch {
    return false;
  }
}

/** Never throws. Read the preference again to learn what is stored. */
export function writeBetaChannelPref(beta: unknown): void {
  try {
    replaceFileSync(getFile(), JSON.stringify({ beta: Boolean(beta) }));
  } catch {}
}

export const getUpdateChannel = (): UpdateChannel => (readBetaChannelPref() ? 'beta' : 'latest');
