// The share host's settings. docs/settings.md lists them.
import { createHash } from 'node:crypto';
import { getUserDataDir } from '../core/paths.ts';

export interface ShareHostConfig {
  tunnelUrl: string;
  publicOrigin: string;
  hostId: string;
  authToken?: string;
  adminToken?: string;
  localHostPort?: number;
  localHostBind?: string;
}

export const readShareSetting = (name: string) =>
  process.env[`KIVOSTRELL_SHARE_${name}`]?.trim() || undefined;

const isOn = (name: string) => /^(1|true|yes|on)$/i.test(readShareSetting(name) ?? '');

export const isSharingDisabled = () => isOn('DISABLED');

/** Undefined when sharing is switched off or no relay is set. Throws on a malformed address. */
export function readShareConfigFromEnv(): ShareHostConfig | undefined {
  const tunnelUrl = readShareSetting('TUNNEL_URL');
  if (isSharingDisabled() || !tunnelUrl) return undefined;
  const port = Number.parseInt(readShareSetting('LOCAL_PORT') ?? '', 10);
  return {
    tunnelUrl,
    publicOrigin: new URL(readShareSetting('PUBLIC_ORIGIN') ?? buildTunnelHttpOrigin(tunnelUrl))
      .origin,
    hostId: deriveHostId(),
    authToken: readShareSetting('AUTH_TOKEN'),
    adminToken: readShareSetting('ADMIN_TOKEN'),
    localHostPort: Number.isNaN(port) ? undefined : port,
    localHostBind: readShareSetting('LOCAL_BIND'),
  };
}

/** A relay gives a host token to whoever knows the id, so a real one must include a secret. */
export function deriveHostId(secret = ''): string {
  const hash = createHash('sha256').update(getUserDataDir()).update(secret);
  return hash.digest('hex').slice(0, 32);
}

export const buildTunnelHttpOrigin = (tunnelUrl: string) =>
  new URL(tunnelUrl).origin.replace(/^ws/, 'http');

/** Whether links name the share in their host name, and below which zone if not the relay's own. */
export function readShareSubdomainMode(): { enabled: boolean; base?: string } {
  const base = readShareSetting('SUBDOMAIN_BASE')
    ?.toLowerCase()
    .replace(/^(https?:\/\/)?\.*|(?<!\/)\/+$/g, '');
  return { enabled: isOn('SUBDOMAIN_MODE'), base };
}
