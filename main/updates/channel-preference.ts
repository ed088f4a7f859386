import { join } from 'node:path';
import { replaceFileSync } from '@kivostrell/node-kit/atomic-write';
import type { UpdateChannel } from '../../contracts/ipc/desktop-update.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { isRecord } from '../../contracts/records.ts';
import { getUserDataDir } from '../core/paths.ts';
import { readStateFile } from '../core/state-file.ts';

const getFile = () => join(getUserDataDir(), 'update-channel-pref.json');

export const readBetaChannelPref = () => readStateFile(getFile(), isRecord)?.beta === true;

/** Never throws. Read the preference again to learn what is stored. */
export function writeBetaChannelPref(beta: unknown): void {
  try {
    replaceFileSync(getFile(), JSON.stringify({ beta: Boolean(beta) }));
  } catch (error) {
    console.warn('[updater] the channel preference was not saved:', messageOf(error));
  }
}

export const getUpdateChannel = (): UpdateChannel => (readBetaChannelPref() ? 'beta' : 'latest');
