// Runs the authoring server by hand, unless one from this source tree is already running.
//   npx node scripts/dev-authoring-server.ts
import { once } from 'node:events';
import { createServer } from 'node:net';
import { readPortFile } from '../contracts/authoring/port-file.ts';
import {
  findIdentityMismatches,
  readSdkIframeServerHealth,
  serverUrl,
} from '../contracts/authoring/server-identity.ts';
import { API_HOSTNAME } from '../contracts/authoring/server-routes.ts';
import { readExplicitSdkPort } from '../main/authoring/installation.ts';
import { readServerConfig } from '../sdk-iframe/server/config.ts';

const { kivostrellRoot, kivostrellCli, serverDir, requireBase } = readServerConfig(process.env);
const expected = { kivostrellRoot, kivostrellCli, serverDir, requireBase };
const explicitPort = readExplicitSdkPort(process.env.KIVO_SDK_IFRAME_PORT);

const portFileOf = (port: number) => readServerConfig({ ...process.env, PORT: `${port}` }).portFile;

const choice = await choosePort(explicitPort ? [explicitPort] : [3000, 32173, 32991, 41731, 43879]);
if (!choice) {
  console.error(
    'No port is usable. A stale server of the packaged /Applications/KivoStrell.app is the likely cause; choose another port with KIVO_SDK_IFRAME_PORT.',
  );
  process.exit(1);
} else if (choice.isRunning) {
  console.log(`The authoring server is already running on ${serverUrl(choice.port)}`);
} else {
  process.env.PORT = String(choice.port);
  await import('../sdk-iframe/start.ts');
}
console.log(`Its token is in ${portFileOf(choice.port)}`);

async function choosePort(ports: number[]) {
  for (const port of ports) {
    if (await isFree(port)) return { port, isRunning: false };
    const published = readPortFile(portFileOf(port));
    const health = published?.port === port && (await readSdkIframeServerHealth(published));
    if (!health) continue;
    if (findIdentityMismatches(health, expected).length === 0) return { port, isRunning: true };
    console.warn(`Port ${port} has a server of another installation.`);
    console.warn(`actual : ${describe(health)}\nexpect : ${describe(expected)}`);
  }
  return undefined;
}

function describe(identity: typeof expected): string {
  const fields = Object.keys(expected) as (keyof typeof expected)[];
  return fields.map((field) => `${field}=${identity[field]}`).join(' ');
}

async function isFree(port: number): Promise<boolean> {
  const probe = createServer().listen(port, API_HOSTNAME);
  try {
    await once(probe, 'listening');
    await once(probe.close(), 'close');
    return true;
  } catch {
    return false;
  }
}
