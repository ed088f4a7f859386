// Puts the share host together.
import { join } from 'node:path';
import { loadSecret } from '@kivostrell/share-relay/keys';
import { messageOf } from '../../contracts/message-of.ts';
import { findDesktop } from '../core/desktop.ts';
import { getUserDataDir } from '../core/paths.ts';
import { setAsideDamaged } from '../core/state-file.ts';
import { pushToShell } from '../ipc/push.ts';
import { deriveHostId, type ShareHostConfig } from './config.ts';
import { ShareAudit } from './databases.ts';
import { ExpiryReminder, remindOfExpiry } from './expiry-reminder.ts';
import { IssuedCodes } from './issued-codes.ts';
import { ShareHostRuntime } from './runtime.ts';

export interface ShareHost {
  runtime: ShareHostRuntime;
  /** Absent when its database cannot be opened; sharing works without it. */
  audit?: ShareAudit;
  dispose(): Promise<void>;
}

export async function bootShareHost(config: ShareHostConfig): Promise<ShareHost> {
  const hostId = deriveHostId(loadHostSecret());
  const audit = openAudit();
  const reminder = new ExpiryReminder(() => runtime.getRegistrations(), remindOfExpiry);
  const runtime: ShareHostRuntime = new ShareHostRuntime(
    { ...config, hostId },
    {
      issuedCodes: new IssuedCodes(join(getUserDataDir(), 'share-codes.txt')),
      audit,
      onChange() {
        pushToShell('share:changed', null);
        reminder.refresh();
      },
    },
  );
  const stopFollowingSleep = findDesktop()?.power.on('resume', () => runtime.reconnect());
  const dispose = () => {
    stopFollowingSleep?.();
    // Stopping ends every share, which leaves the reminder without a timer.
    return runtime.stop().finally(() => audit?.dispose());
  };
  try {
    await runtime.start();
  } catch (error) {
    await dispose();
    throw error;
  }
  console.log(`[share-host] ${runtime.getState()}, local port:`, runtime.getLocalPort());
  return { runtime, audit, dispose };
}

/** A new secret costs nothing but the host id, because shares end with the desktop anyway. */
function loadHostSecret(): string {
  const file = join(getUserDataDir(), 'share-host.secret');
  try {
    return loadSecret(file);
  } catch (error) {
    if (!messageOf(error).startsWith('WEAK_SECRET')) throw error;
    setAsideDamaged(file);
    return loadSecret(file);
  }
}

function openAudit(): ShareAudit | undefined {
  try {
    return new ShareAudit();
  } catch (error) {
    console.warn('[share-host] visitors are not audited:', messageOf(error));
    return undefined;
  }
}
