// The shell's share channels. Without a host they still answer, as a host that is offline.
import {
  SHARE_MODE_ALIASES,
  type ShareHostStatus,
  type ShareRegistrationOptions,
} from '../../contracts/ipc/share.ts';
import { isOneOf, isRecord, isText } from '../../contracts/records.ts';
import { handleOrReject } from '../ipc/registry.ts';
import type { ShareHost } from './boot.ts';

const DEFAULT_AUDIT_LIMIT = 50;
const MAX_AUDIT_LIMIT = 1000;

export type HostOrReason = ShareHost | NonNullable<ShareHostStatus['unavailable']>;

export function registerShareIPC(hostOrReason: HostOrReason): void {
  const host = typeof hostOrReason === 'string' ? undefined : hostOrReason;
  const runtimeFor = (channel: string, appId: unknown) => {
    if (!host) throw new Error('share host disabled by configuration');
    if (!isText(appId)) throw new Error(`share:${channel}: appId required`);
    return host.runtime;
  };

  handleOrReject('share:get-state', () =>
    typeof hostOrReason === 'string'
      ? { state: 'offline', localPort: 0, unavailable: hostOrReason }
      : { state: hostOrReason.runtime.getState(), localPort: hostOrReason.runtime.getLocalPort() },
  );
  handleOrReject('share:register-app', (appId, appPath, options) => {
    const runtime = runtimeFor('register-app', appId);
    if (appPath && appPath !== `/${appId}/`) {
      throw new Error(`share:register-app: the app path must be /${appId}/`);
    }
    return runtime.registerApp(appId, parseRegisterOpts(options));
  });
  handleOrReject('share:revoke-app', async (appId) => ({
    ok: true,
    ...(await runtimeFor('revoke-app', appId).revokeApp(appId)),
  }));
  handleOrReject('share:list-registrations', () => host?.runtime.getRegistrations() ?? []);
  handleOrReject('share:renew-app', async (appId, extendMs) => {
    const renewed = await runtimeFor('renew-app', appId).renewApp(appId, positive(extendMs));
    if (!renewed) throw new Error('share:renew-app: registration not found or admin renew failed');
    return renewed;
  });
  handleOrReject('share:panic', async () => ({
    ok: true,
    revoked: (await host?.runtime.revokeAllApps()) ?? [],
  }));
  handleOrReject('share:get-recent-audit', (shortcode, limit) => {
    if (!host) return [];
    if (!isText(shortcode)) throw new Error('share:get-recent-audit: shortcode required');
    const wanted = Number.isFinite(limit) ? Math.floor(Number(limit)) : DEFAULT_AUDIT_LIMIT;
    return host.audit?.recent(shortcode, Math.min(Math.max(wanted, 1), MAX_AUDIT_LIMIT)) ?? [];
  });
  handleOrReject('share:rotate-token', (appId) =>
    runtimeFor('rotate-token', appId).rotateShareToken(appId),
  );
}

function parseRegisterOpts(options: unknown): ShareRegistrationOptions {
  const { shareMode, ttlMs, pin } = isRecord(options) ? options : {};
  return {
    shareMode: isOneOf(SHARE_MODE_ALIASES, shareMode) ? shareMode : undefined,
    ttlMs: positive(ttlMs),
    pin: isText(pin) ? pin : undefined,
  };
}

function positive(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isFinite(value) && value > 0 ? value : undefined;
}
