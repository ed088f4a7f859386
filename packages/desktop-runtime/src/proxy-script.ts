// Asks a proxy auto-config (PAC) script which proxy a URL goes through.
import { once } from 'node:events';
import { Worker } from 'node:worker_threads';

const TIMEOUT_MS = 5000;
const ANSWER_LIFETIME_MS = 120_000;

/** Failures are kept too, so that a script that is out of reach doesn't delay every request. */
const answers = new Map<string, Promise<string | undefined>>();

/** Undefined if the script cannot be loaded, fails or takes too long. */
export function askProxyScript(
  script: string,
  { origin }: URL,
  timeoutMs = TIMEOUT_MS,
): Promise<string | undefined> {
  const key = `${origin} ${script}`;
  const known = answers.get(key);
  if (known) return known;
  // The script sees only the origin: a path or query may hold a credential.
  const answer = runScript(script, origin, timeoutMs).catch((error) => {
    console.warn(`[proxy] The auto-config script gave no answer for ${origin}: ${error}`);
    return undefined;
  });
  answers.set(key, answer);
  setTimeout(() => answers.delete(key), ANSWER_LIFETIME_MS).unref();
  return answer;
}

async function runScript(script: string, origin: string, timeoutMs: number): Promise<string> {
  const worker = new Worker(new URL('./proxy-script-worker.ts', import.meta.url), {
    workerData: { script, origin },
  });
  // A late error must not end the program.
  worker.on('error', () => {});
  try {
    // A busy machine takes seconds to load the interpreter, which tells nothing about the script.
    await once(worker, 'message');
    const [answer] = await once(worker, 'message', { signal: AbortSignal.timeout(timeoutMs) });
    return answer;
  } finally {
    void worker.terminate();
  }
}
