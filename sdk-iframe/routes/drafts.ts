import { mkdir, readdir } from 'node:fs/promises';
import { join, win32 } from 'node:path';
import { atomicWrite } from '@kivostrell/node-kit/atomic-write';
import { Hono } from 'hono';
import { HTTPException } from 'hono/http-exception';
import type { DraftListReply, UploadReply } from '../../contracts/authoring/server-routes.ts';
import { readJsonRecord } from '../../contracts/package/app-dir-reader.ts';
import type { ServerContext } from '../server/context.ts';
import { badRequest, ensureWorkspace } from '../server/requests.ts';

const maxUploadMiB = 100;

/** The workspaces: attachments for the next run, and the list of drafts. */
export function draftRoutes({ config: { draftsRoot } }: ServerContext): Hono {
  return new Hono()
    .post('/api/upload', async (c) => {
      const { appId, name = '' } = c.req.query();
      // The Windows form splits at both kinds of separator.
      const fileName = win32.basename(name);
      if (!appId || /^\.{0,2}$|\0/.test(fileName)) throw badRequest('appId and name required');
      const folder = join(ensureWorkspace(draftsRoot, appId), '.uploads');
      const path = join(folder, fileName);
      const content = await readUpload(c.req.raw);
      await mkdir(folder, { recursive: true });
      await atomicWrite(path, content);
      return c.json({ ok: true, path } satisfies UploadReply);
    })
    .get('/api/apps', async (c) => {
      await mkdir(draftsRoot, { recursive: true });
      const apps = (await readdir(draftsRoot, { withFileTypes: true }))
        .filter((entry) => entry.isDirectory())
        .map(({ name }) => ({
          id: name,
          manifest: readJsonRecord(join(draftsRoot, name), 'manifest.json') ?? null,
        }));
      return c.json({ apps } satisfies DraftListReply);
    });
}

async function readUpload({ body }: Request): Promise<Buffer> {
  const chunks: Uint8Array[] = [];
  let bytes = 0;
  for await (const chunk of body ?? []) {
    bytes += chunk.length;
    if (bytes > maxUploadMiB * 1024 * 1024) {
      throw new HTTPException(413, { message: `file exceeds ${maxUploadMiB} MB` });
    }
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}
