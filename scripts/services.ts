// `npm run services` runs, on the loopback interface, the servers that a desktop can be pointed at,
// and prints the settings for that. A new service is one row of `services`.
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { startMarketplaceService } from '@kivostrell/marketplace-service/service';
import { loadSecret } from '@kivostrell/share-relay/keys';
import { startRelay } from '@kivostrell/share-relay/relay';
import { messageOf } from '../contracts/message-of.ts';
import { getDotFolder } from '../main/core/paths.ts';

interface Service {
  name: string;
  /** Added to the first port. Ports are fixed, so that settings and links survive a restart. */
  portOffset: number;
  /** Keeps its files in `folder`, and returns the desktop's environment variables. */
  start(port: number, folder: string): Promise<Record<string, string>>;
}

const services: Service[] = [
  { name: 'share-relay', portOffset: 0, start: startShareRelay },
  { name: 'marketplace', portOffset: 1, start: startMarketplace },
];

async function startShareRelay(port: number, folder: string) {
  const relay = await startRelay({ port, secret: loadSecret(join(folder, 'secret')) });
  return {
    KIVOSTRELL_SHARE_TUNNEL_URL: relay.tunnelUrl,
    KIVOSTRELL_SHARE_PUBLIC_ORIGIN: relay.origin,
  };
}

async function startMarketplace(port: number, folder: string) {
  const seedDir = fileURLToPath(new URL('../resources/presets', import.meta.url));
  const { origin } = await startMarketplaceService({ port, folder, seedDir });
  return { KIVOSTRELL_MARKETPLACE_URL: origin };
}

export async function runServices(): Promise<void> {
  const firstPort = Number(process.env.KIVOSTRELL_SERVICES_PORT || 8765);
  const settings: Record<string, string> = {};
  for (const { name, portOffset, start } of services) {
    const folder = join(getDotFolder(), 'services', name);
    try {
      Object.assign(settings, await start(firstPort + portOffset, folder));
    } catch (error) {
      console.error(`${name} did not start: ${messageOf(error)}`);
      console.error('KIVOSTRELL_SERVICES_PORT moves the services to other ports.');
      process.exit(1);
    }
  }
  const lines = Object.entries(settings).map(([name, value]) =>
    process.platform === 'win32' ? `$env:${name} = "${value}"` : `export ${name}=${value}`,
  );
  console.log(`Running on this computer only: ${services.map(({ name }) => name).join(', ')}.`);
  console.log(`In another terminal:\n\n${lines.join('\n')}\nnpm start\n\nCtrl+C stops them.`);
}
