// Runs a proxy auto-config script once. The script comes from the network, so it gets an
// interpreter of its own, without access to Node.
import { readFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { parentPort, workerData } from 'node:worker_threads';
import { createPacResolver } from 'pac-resolver';
import { QuickJS } from 'quickjs-wasi';

const MEMORY_LIMIT_BYTES = 64 * 1024 * 1024;

async function loadScript(address: URL): Promise<string> {
  if (address.protocol === 'file:') return readFile(address, 'utf8');
  const response = await fetch(address);
  if (!response.ok) throw new Error(`HTTP ${response.status}`);
  return response.text();
}

const { script, origin } = workerData as { script: string; origin: string };
const interpreter = await QuickJS.create({
  wasm: await readFile(createRequire(import.meta.url).resolve('quickjs-wasi/quickjs.wasm')),
  memoryLimit: MEMORY_LIMIT_BYTES,
});
parentPort?.postMessage('ready');
const findProxy = createPacResolver(interpreter, await loadScript(new URL(script)));
parentPort?.postMessage(String((await findProxy(origin)) || 'DIRECT'));
