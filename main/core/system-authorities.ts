// Node trusts only the certificate authorities that it ships with. In many companies, and behind some
// virus scanners, every connection is signed by an authority that only the system knows.
import { once } from 'node:events';
import { getCACertificates, setDefaultCACertificates } from 'node:tls';
import { Worker } from 'node:worker_threads';

/** Reading them can take a second, so a thread does it. */
const readSystemAuthorities = `
  const { getCACertificates } = require('node:tls');
  require('node:worker_threads').parentPort.postMessage(getCACertificates('system'));`;

/** Call it before any child process starts. */
export async function trustSystemAuthorities(): Promise<void> {
  // For Node child processes, such as the app builder's server.
  process.env.NODE_USE_SYSTEM_CA ??= '1';
  const [authorities] = await once(new Worker(readSystemAuthorities, { eval: true }), 'message');
  setDefaultCACertificates([...new Set([...getCACertificates('default'), ...authorities])]);
}
