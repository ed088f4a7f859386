// A release folder on loopback, and packages that hold a few small files in place of the program.
import { chmodSync, existsSync, mkdirSync, openAsBlob } from 'node:fs';
import { join } from 'node:path';
import { createInstallation, packInstallation } from '../scripts/package/archive.ts';
import { writeFiles } from './sample-package.ts';
import { serveOnLoopback } from './services/serve.ts';

export type ReleaseSite = Awaited<ReturnType<typeof startReleaseSite>>;

export async function startReleaseSite(folder: string) {
  mkdirSync(folder, { recursive: true });
  const requests: string[] = [];
  /** Answers in place of the folder, by file name. */
  const overrides = new Map<string, () => Response | Promise<Response>>();
  const { url, close } = await serveOnLoopback(async (request) => {
    const name = new URL(request.url).pathname.replace('/releases/', '');
    requests.push(name);
    const override = overrides.get(name);
    if (override) return override();
    if (!existsSync(join(folder, name))) return new Response(null, { status: 404 });
    const file = await openAsBlob(join(folder, name));
    const headers = {
      'content-length': `${file.size}`,
      'content-type': 'application/octet-stream',
    };
    return new Response(file.stream(), { headers });
  });
  return { url: `${url}/releases/`, folder, requests, overrides, close };
}

/** An installation whose launcher prints its version twice, from two files. */
export function createTinyInstallation(outDir: string, version: string, runs = true) {
  const folders = createInstallation(outDir, version);
  const start = `#!/bin/sh\ncat "\${0%/*}/first" "\${0%/*}/lib/second"\n`;
  const node = `#!/bin/sh\nexit ${runs ? 0 : 1}\n`;
  const files = { start, 'bin/node': node, first: `${version} `, 'lib/second': version };
  writeFiles(folders.program, files);
  for (const program of ['start', 'bin/node']) chmodSync(join(folders.program, program), 0o755);
  return folders;
}

export const releaseTinyVersion = (outDir: string, version: string, runs = true) =>
  packInstallation(createTinyInstallation(outDir, version, runs).installation, version);
