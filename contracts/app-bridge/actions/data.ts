// An app's own data: key-value storage, its database and its secrets.
import { z } from 'zod';
import type { ActionDefinitions } from '../action.ts';

const key = z.string().min(1).max(1024);
const ok = z.object({ ok: z.literal(true) });

const keyValue = {
  get: {
    description: 'Reads a value from the key-value storage; `value` is null if there is none.',
    payload: z.object({ key }),
    reply: ok.extend({ value: z.unknown() }),
    isAllowedBeforeInstall: true,
  },
  set: {
    description: 'Stores a JSON value. For small data: the app has room for 4 million characters.',
    payload: z.object({ key, value: z.unknown().optional() }),
    reply: ok,
    isAllowedBeforeInstall: true,
  },
  remove: {
    description: 'Removes a value from the key-value storage.',
    payload: z.object({ key }),
    reply: ok,
    isAllowedBeforeInstall: true,
  },
  list: {
    description: 'Lists the stored keys in order, optionally only those with a prefix.',
    payload: z.object({ prefix: z.string().nullish() }),
    reply: ok.extend({ keys: z.array(z.string()) }),
    isAllowedBeforeInstall: true,
  },
} satisfies ActionDefinitions;

/** The three prefixes reach the same entries. */
export const storageActions = {
  'storage.get': keyValue.get,
  'storage.set': keyValue.set,
  'storage.remove': keyValue.remove,
  'storage.list': keyValue.list,
  'host.storage.get': keyValue.get,
  'host.storage.set': keyValue.set,
  'host.storage.remove': keyValue.remove,
  'host.storage.list': keyValue.list,
  'db.get': keyValue.get,
  'db.set': keyValue.set,
  'db.remove': keyValue.remove,
  'db.list': keyValue.list,
} satisfies ActionDefinitions;

const sqlValue = z.union([z.string(), z.number(), z.boolean(), z.null(), z.instanceof(Uint8Array)]);
const statement = z.object({ sql: z.string().min(1), params: z.array(sqlValue).nullish() });

export const databaseActions = {
  'db.query': {
    description: "Runs one SQL statement on the app's SQLite database; returns up to 50,000 rows.",
    payload: statement,
    reply: z.object({
      rows: z.array(z.record(z.string(), z.unknown())),
      truncated: z.literal(true).optional(),
      total: z.number().optional(),
    }),
    isAllowedBeforeInstall: true,
  },
  'db.exec': {
    description: 'Runs one SQL statement that changes the database. No ATTACH and no PRAGMA.',
    payload: statement,
    reply: ok.extend({ changes: z.number(), lastInsertRowid: z.number() }),
    isAllowedBeforeInstall: true,
  },
} satisfies ActionDefinitions;

/** The key becomes a file name, so keys must not differ only in characters that get replaced. */
const secretKey = z.string().regex(/^[A-Za-z0-9@._-]{1,128}$/);
const needs = ['auth', 'secure_credential'];

export const secretActions = {
  'auth.getSecret': {
    description: 'Reads an encrypted secret of the app; `value` is null if there is none.',
    payload: z.object({ key: secretKey }),
    reply: ok.extend({ value: z.string().nullable() }),
    needs,
    allowsLegacy: true,
  },
  'auth.setSecret': {
    description: 'Stores a secret such as an API token, encrypted. A null value deletes it.',
    payload: z.object({ key: secretKey, value: z.string().max(65_536).nullable() }),
    reply: ok,
    needs,
    allowsLegacy: true,
  },
} satisfies ActionDefinitions;
