import { networkInterfaces } from 'node:os';
import { RPC_PATH } from '@kivostrell/share-relay/protocol';
import { readShareSubdomainMode } from './config.ts';

export const isWildcardAddress = (bind: string) => bind === '0.0.0.0' || bind === '::';

export function buildWanUrl(publicOrigin: string, shortcode: string): string {
  const { protocol, hostname } = new URL(publicOrigin);
  const { enabled, base = hostname } = readShareSubdomainMode();
  return enabled ? `${protocol}//${shortcode}.${base}/` : `${publicOrigin}/${shortcode}/`;
}

export function buildLanUrl(bind: string, port: number, shortcode: string): string | null {
  const host = isWildcardAddress(bind) ? detectLanIp() : bind;
  if (!host) return null;
  return `http://${/^[^[].*:|^:/.test(host) ? `[${host}]` : host}:${port}/${shortcode}/`;
}

export const buildRpcUrl = (publicOrigin: string, shortcode: string) =>
  `${publicOrigin.replace(/^http/, 'ws')}/${shortcode}${RPC_PATH}`;

function detectLanIp(): string | undefined {
  const addresses = Object.values(networkInterfaces()).flat();
  return addresses.find((one) => one?.family === 'IPv4' && !one.internal)?.address;
}
