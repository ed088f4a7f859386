import { randomUUID } from 'node:crypto';
import { notificationActions } from '../../../contracts/app-bridge/actions/desktop.ts';
import type { ActionPayload } from '../../../contracts/app-bridge/actions.ts';
import { BridgeError } from '../../../contracts/app-bridge/errors.ts';
import type { WakeEvent } from '../../../contracts/app-bridge/page-messages.ts';
import { RESOURCE_LIMITS } from '../../../contracts/limits.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { getAppViewManager } from '../../app-views/current-manager.ts';
import { getDesktop } from '../../core/desktop.ts';
import { defineFamily } from '../family.ts';
import { RateLimit } from '../rate-limit.ts';

const notifications = new RateLimit(RESOURCE_LIMITS.NOTIFICATION_RATE_PER_MIN, 60_000);

export const notificationFamily = defineFamily(notificationActions, {
  'notification.show': (request, { appId }) => {
    if (!notifications.allows(appId)) {
      throw new BridgeError('RATE_LIMITED', 'Too many notifications; try again in a minute');
    }
    const notificationId = randomUUID();
    const onClick = () =>
      deliverWake(clickWake(appId, notificationId, request)).catch((error) =>
        console.warn('[runtime-wake] notification click dispatch failed:', messageOf(error)),
      );
    getDesktop().notify({ title: request.title, body: request.body ?? '', onClick });
    return { ok: true, notificationId };
  },
});

function clickWake(
  appId: string,
  notificationId: string,
  { data, chainId, idempotencyKey }: ActionPayload<'notification.show'>,
): WakeEvent {
  return {
    eventId: randomUUID(),
    appId,
    source: 'notification',
    reason: 'notification.click',
    payload: { notificationId, actionId: 'click', data },
    jobIdentity: {
      lane: 'notification',
      sourceEventId: `${appId}:${notificationId}:click`,
      idempotencyKey: idempotencyKey ?? `${notificationId}:click`,
    },
    ...(chainId && { chainId }),
    createdAt: new Date().toISOString(),
  };
}

async function deliverWake(wake: WakeEvent): Promise<void> {
  const views = getAppViewManager();
  await views?.ensureAppLoaded(wake.appId);
  if (!views?.sendEvent(wake.appId, 'system:wake', wake)) throw new Error('the app has no view');
}
