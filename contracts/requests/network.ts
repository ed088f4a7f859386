import { RESOURCE_LIMITS } from '../limits.ts';

type WebSocketVerdict =
  | {
      valid: true;
      parsedUrl: { protocol: string; hostname: string; port: string; pathname: string };
    }
  | { valid: false; error: string };

export function validateWebSocketUrl(address: unknown): WebSocketVerdict {
  const refuse = (error: string): WebSocketVerdict => ({ valid: false, error });
  if (typeof address !== 'string' || address === '') return refuse('WebSocket URL is required');
  const url = URL.parse(address);
  if (!url) return refuse(`Invalid URL: ${address}`);
  const { protocol, hostname, port, pathname } = url;
  if (protocol !== 'ws:' && protocol !== 'wss:') {
    return refuse(`Invalid protocol "${protocol}" — must be ws: or wss:`);
  }
  if (!hostname) return refuse('WebSocket URL must have a hostname');
  return { valid: true, parsedUrl: { protocol, hostname, port, pathname } };
}

interface NetworkVerdict {
  allowed: boolean;
  reason?: string;
}

/**
 * Whether an app with these capabilities may reach a host. The caller must normalize the host first
 * (trailing dot, bracketed or mapped addresses).
 */
export function checkNetworkAccess(host: string, capabilities: readonly string[]): NetworkVerdict {
  const needs = (capability: string, reason: string): NetworkVerdict =>
    capabilities.includes(capability) ? { allowed: true } : { allowed: false, reason };
  if (matchesHost(host, RESOURCE_LIMITS.NETWORK_ALWAYS_BLOCKED)) {
    return { allowed: false, reason: `Blocked address: ${host} (always blocked)` };
  }
  const network = needs('network', 'App does not declare "network" capability');
  if (!network.allowed) return network;
  if (matchesHost(host, RESOURCE_LIMITS.NETWORK_BLOCKED_LOCALHOST)) {
    return needs('local_network', 'Localhost access requires "local_network" capability');
  }
  if (matchesHost(host, RESOURCE_LIMITS.NETWORK_BLOCKED_PRIVATE_LAN)) {
    return needs('lan_network', 'Private LAN access requires "lan_network" capability');
  }
  return network;
}

/** A pattern starting with a dot matches a host name's suffix, any other its prefix. */
function matchesHost(host: string, patterns: readonly string[]): boolean {
  const name = host.toLowerCase();
  return patterns.some((pattern) =>
    pattern.startsWith('.') ? name.endsWith(pattern) : name.startsWith(pattern),
  );
}
