// Files: in the app's own folder, in outside folders granted at install, and picked by the user.
import { z } from 'zod';
import type { ActionDefinitions } from '../action.ts';

const encoding = z.enum(['utf-8', 'base64']);
const ok = z.object({ ok: z.literal(true) });
const at = z.object({ path: z.string().min(1) });

const read = {
  payload: at.extend({ encoding: encoding.nullish() }),
  reply: ok.extend({ content: z.string(), encoding, size: z.number() }),
};
const write = {
  payload: at.extend({ content: z.string(), encoding: encoding.nullish() }),
  reply: ok.extend({ size: z.number() }),
};

export const appFileActions = {
  'fs.appRead': {
    description: "Reads a file of up to 50 MB by its path in the app's files folder.",
    ...read,
    isAllowedBeforeInstall: true,
  },
  'fs.appWrite': {
    description: "Writes a file of up to 50 MB in the app's files folder, creating its folders.",
    ...write,
    isAllowedBeforeInstall: true,
  },
} satisfies ActionDefinitions;

const needs = ['host.fs.external'];
const fileFacts = { size: z.number(), mtimeMs: z.number() };

export const externalFileActions = {
  'host.fs.read': {
    description: 'Reads `ext://<root id>/<path>` in one of the `external_roots` of the manifest.',
    ...read,
    needs,
  },
  'host.fs.write': {
    description: 'Writes a file in an external root with "rw" access, within its `globs`.',
    ...write,
    needs,
  },
  'host.fs.remove': {
    description: 'Deletes a file in an external root with "rw" access, within its `globs`.',
    payload: at,
    reply: ok,
    needs,
  },
  'host.fs.stat': {
    description: 'Tells the size, modification time and kind of a path in an external root.',
    payload: at,
    reply: ok.extend({ ...fileFacts, isDirectory: z.boolean() }),
    needs,
  },
  'host.fs.list': {
    description: 'Lists about 200 files of a folder in an external root, two folders deep.',
    payload: at,
    reply: ok.extend({ entries: z.array(z.object({ path: z.string(), ...fileFacts })) }),
    needs,
  },
} satisfies ActionDefinitions;

const pickerOptions = z.object({
  /** Extensions such as ".csv". */
  accept: z.array(z.string()).optional(),
  directory: z.boolean().optional(),
});
const pickedFile = z.object({
  name: z.string(),
  size: z.number(),
  content: z.string(),
  encoding,
  mimeType: z.string(),
  /** When an old encoding is uncertain: the text in the others that fit, for the user to choose. */
  otherReadings: z.array(z.string()).optional(),
});

export const pickerActions = {
  'fs.pick': {
    description:
      'Lets the user pick a file or folder and returns its content; null if cancelled. Any text file comes decoded, all others in Base64. `mimeType` is known of common texts, pictures, PDF and ZIP only: tell sound, video and others by the name. `otherReadings` is there when the letters of an old file are uncertain: let the user choose. Of a folder come up to 500 files and 50 MB; `truncated` says that others are missing, so tell the user. For many photos or songs use `<input type="file" multiple>`.',
    payload: pickerOptions.extend({ maxSize: z.number().positive().optional() }),
    reply: z.union([
      pickedFile,
      z.object({
        directory: z.literal(true),
        name: z.string(),
        files: z.array(pickedFile.extend({ relativePath: z.string() })),
        totalSize: z.number(),
        /** Some of the folder's files are missing here. */
        truncated: z.literal(true).optional(),
      }),
      z.null(),
    ]),
    needs: ['filesystem', 'host.fs.read'],
    allowsLegacy: true,
  },
  'fs.bookmark.pick': {
    description: 'Lets the user pick a file or folder and returns its path; null if cancelled.',
    payload: pickerOptions,
    reply: z.object({ name: z.string(), path: z.string(), directory: z.boolean() }).nullable(),
    needs: ['fs:bookmark', 'filesystem'],
  },
} satisfies ActionDefinitions;
