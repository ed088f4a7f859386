// An app's agent has no file tools. This one reads what the user has attached, and nothing else.
import { open, readdir, stat } from 'node:fs/promises';
import { resolve } from 'node:path';
import type { HostOwnedTool, HostOwnedToolProvider } from '@kivostrell/agent-sdk/host';
import { isReallyWithin } from '@kivostrell/node-kit/path-containment';
import { z } from 'zod';
import { findAgentUpload } from '../engine-bridge/uploads/agent-uploads.ts';

const pageBytes = 24_000;
const maxEntries = 500;

const input = z.object({
  path: z.string().describe('As named in the message, or below an attached folder.'),
  offset: z.int().min(0).default(0).describe('The first byte to read.'),
});

export const attachmentTools: HostOwnedToolProvider = ({ appId, attachedPaths }) => {
  if (attachedPaths.size === 0) return [];
  const { $schema, ...inputSchema } = z.toJSONSchema(input, { io: 'input' });
  const tool: HostOwnedTool = {
    def: {
      name: 'read_attachment',
      description: 'Reads a text file that the user has attached, or lists an attached folder.',
      inputSchema,
    },
    async execute(args) {
      const { path: asked, offset } = input.parse(args);
      const upload = findAgentUpload(appId, asked);
      const path = upload ?? resolve(asked);
      if (!upload && ![...attachedPaths].some((root) => isReallyWithin(root, path))) {
        return { ok: false, error: `The user has not attached ${asked}.` };
      }
      const stats = await stat(path);
      if (stats.isDirectory()) return { ok: true, data: await listFolder(path) };
      const text = stats.isFile() ? await readPage(path, offset, stats.size) : undefined;
      return text === undefined
        ? { ok: false, error: `${asked} is not a text file.` }
        : { ok: true, data: text };
    },
  };
  return [tool];
};

async function listFolder(path: string): Promise<string> {
  const entries = await readdir(path, { withFileTypes: true });
  const names = entries.map((entry) => (entry.isDirectory() ? `${entry.name}/` : entry.name));
  const rest = names.length > maxEntries ? [`… and ${names.length - maxEntries} more`] : [];
  return [...names.slice(0, maxEntries), ...rest].join('\n') || 'The folder is empty.';
}

async function readPage(path: string, offset: number, size: number): Promise<string | undefined> {
  await using file = await open(path);
  const { buffer, bytesRead } = await file.read(Buffer.alloc(pageBytes), 0, pageBytes, offset);
  const bytes = buffer.subarray(0, bytesRead);
  if (bytes.includes(0)) return undefined;
  if (offset + bytesRead >= size) return `${bytes}`;
  // The last character may be cut, so the next page begins with it.
  const lastCharacter = bytes.findLastIndex((byte) => (byte & 0xc0) !== 0x80);
  const length = lastCharacter > 0 ? lastCharacter : bytesRead;
  return `${bytes.subarray(0, length)}\n[continue with offset ${offset + length} of ${size}]`;
}
