import { randomUUID } from 'node:crypto';
import { notificationActions } from '../../../contracts/app-bridge/actions/desktop.ts';
import type { ActionPayload } from '../../../contracts/app-bridge/actions.ts';
import { BridgeError } from '../../../contracts/app-bridge/errors.ts';
import { RESOURCE_LIMITS } from '../../../contracts/limits.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { nameOfApp } from '../../app-home/app-name.ts';
import { getAppViewManager } from '../../app-views/current-manager.ts';
import { showApp } from '../../app-views/show-app.ts';
import { getDesktop } from '../../core/desktop.ts';
import { RateLimit } from '../../core/rate-limit.ts';
import { createNotificationJobIdentity } from '../../runtime/job-identity.ts';
import { getWakeManager } from '../../runtime/services.ts';
import { defineFamily } from '../family.ts';

const notifications = new RateLimit(RESOURCE_LIMITS.NOTIFICATION_RATE_PER_MIN, 60_000);

export const notificationFamily = defineFamily(notificationActions, {
  'notification.show': (request, { appId }) => {
    if (!notifications.allows(appId)) {
      throw new BridgeError('RATE_LIMITED', 'Too many notifications; try again in a minute');
    }
    const notificationId = randomUUID();
    const onClick = async () => {
      // First, so that the page which is then shown has already been told of the click.
      await wakeByClick(appId, notificationId, request).catch((error) =>
        console.warn('[runtime-wake] notification click dispatch failed:', messageOf(error)),
      );
      await showApp(appId).catch(() => {});
    };
    // The system names the browser, or an address, as the sender.
    const { locale } = getAppViewManager()?.contexts.get(appId) ?? {};
    const title = `${nameOfApp(appId, locale)}: ${request.title}`;
    getDesktop().notify({ title, body: request.body ?? '', onClick });
    return { ok: true, notificationId };
  },
});

async function wakeByClick(
  appId: string,
  notificationId: string,
  { data, chainId, idempotencyKey = '' }: ActionPayload<'notification.show'>,
): Promise<void> {
  const result = await getWakeManager().dispatchWake({
    appId,
    source: 'notification',
    reason: 'notification.click',
    payload: { notificationId, actionId: 'click', data },
    jobIdentity: createNotificationJobIdentity({ appId, notificationId, idempotencyKey }),
    ...(chainId && { chainId }),
  });
  if (!result.ok) throw new Error(result.rejectReason);
}
