// Runs the agent engine from the command line, with a scripted model in place of a provider:
// node testing/conversation.ts script.json "Make me a counter" [folder]
import { mkdirSync, mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { createKivoAgentEngine } from '@kivostrell/kivoagent';
import { folderBroker } from './folder-broker.ts';
import { startModelServer } from './model-server.ts';

const [file, message, folder] = process.argv.slice(2);
if (!file || !message) {
  console.error('usage: node testing/conversation.ts script.json message [folder]');
  process.exit(1);
}
const home = folder ? resolve(folder) : mkdtempSync(join(tmpdir(), 'conversation-'));
const appDir = join(home, 'app');
mkdirSync(appDir, { recursive: true });

const script = JSON.parse(readFileSync(file, 'utf8'));
const server = await startModelServer(Array.isArray(script) ? { turns: script } : script);
const engine = await createKivoAgentEngine({
  provider: 'custom',
  protocol: script.protocol ?? 'anthropic',
  model: 'scripted-model',
  apiKey: 'none',
  baseUrl: server.url,
  sessionDir: join(home, 'sessions'),
  memoryDir: join(home, 'memory'),
  codeRuntimesDir: join(home, 'code-runtimes'),
  guidesDir: join(home, 'bundles'),
  fileBroker: folderBroker(appDir),
});
const run = engine.run({
  message,
  appId: 'app.local.try',
  op: 'create',
  appDir,
  workspaceDir: home,
});
for await (const event of run) {
  if (event.type === 'delta') process.stdout.write(event.text);
  else console.log(`\n◆ ${JSON.stringify(event)}`);
}
await engine.dispose();
await server.close();
console.log(`The app and the session are in ${home}`);
