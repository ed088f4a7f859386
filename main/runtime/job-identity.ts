import { createHash } from 'node:crypto';

type RuntimeJobLane = 'durable_job' | 'agent_push' | 'notification' | 'shortcut' | 'file_change';

export interface JobIdentity {
  /** Repeated deliveries of one source under the same key count as one job. */
  idempotencyKey: string;
  sourceEventId: string;
  lane: RuntimeJobLane;
}

/** Two identities denote the same job exactly when their hashes are equal. */
export function createJobIdentityHash({
  lane,
  sourceEventId,
  idempotencyKey,
}: JobIdentity): string {
  const canonical = JSON.stringify([lane, sourceEventId, idempotencyKey]);
  return createHash('sha256').update(canonical).digest('hex');
}

export function createNotificationJobIdentity(click: {
  appId: string;
  notificationId: string;
  actionId?: string;
  idempotencyKey?: string;
}): JobIdentity {
  const event = `${click.notificationId}:${click.actionId || 'click'}`;
  return {
    lane: 'notification',
    sourceEventId: `${click.appId}:${event}`,
    idempotencyKey: click.idempotencyKey || event,
  };
}
