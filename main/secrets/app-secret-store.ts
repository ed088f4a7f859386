// Stores small secrets on disk: API keys, tokens, lists that hold keys. Each is encrypted with one
// master key stored next to them. The system's credential store is never used, because it could
// show a password prompt after every upgrade.
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { chmodSync, existsSync, globSync, mkdirSync, readFileSync, rmSync } from 'node:fs';
import { basename, join } from 'node:path';
import { createFileSync, replaceFileSync } from '@kivostrell/node-kit/atomic-write';
import { messageOf } from '../../contracts/message-of.ts';
import { isRecord, isText } from '../../contracts/records.ts';
import { reportDamagedFile } from '../core/damage-reports.ts';
import { getDotFolder } from '../core/paths.ts';

interface SecretEnvelope {
  version: 2;
  alg: 'aes-256-gcm';
  /** All three in base64. */
  iv: string;
  tag: string;
  ciphertext: string;
}

/** Shorter ones would also match ordinary words. */
const MIN_SECRET_LENGTH = 8;

export const getSecretRoot = () => join(getDotFolder(), 'app-data');

/** Throws file system errors. */
export function writeAppSecret(root: string, appId: string, key: string, value: string): void {
  const masterKey = getMasterKey(root);
  const iv = randomBytes(12);
  const cipher = createCipheriv('aes-256-gcm', masterKey, iv);
  const ciphertext = Buffer.concat([cipher.update(value, 'utf8'), cipher.final()]);
  const envelope: SecretEnvelope = {
    version: 2,
    alg: 'aes-256-gcm',
    iv: iv.toString('base64'),
    tag: cipher.getAuthTag().toString('base64'),
    ciphertext: ciphertext.toString('base64'),
  };
  replaceOwnerOnly(fileOf(root, appId, key, 'v2.json'), JSON.stringify(envelope));
  // Remove any legacy plain-text file now that the encrypted one exists.
  removeQuietly(fileOf(root, appId, key, 'txt'));
}

/** Null when there is none or it can't be decrypted. Never fails. */
export function readAppSecret(root: string, appId: string, key: string): string | null {
  const file = fileOf(root, appId, key, 'v2.json');
  const envelope = readEnvelope(file);
  if (!envelope) {
    const plain = readPlainSecret(root, appId, key);
    if (plain === null && hasAppSecret(root, appId, key)) {
      warn(`cannot read ${appId}/${key}`, 'its file is damaged');
      reportOnce('secret', file);
    }
    return plain;
  }
  try {
    return decrypt(envelope, getMasterKey(root));
  } catch (error) {
    warn(`decrypt failed for ${appId}/${key}`, error);
    if (known?.root === root) reportOnce('secret', file);
    return null;
  }
}

/** Whether something is stored, readable or not. */
export const hasAppSecret = (root: string, appId: string, key: string): boolean =>
  existsSync(fileOf(root, appId, key, 'v2.json')) || existsSync(fileOf(root, appId, key, 'txt'));

/** The keys and tokens of the user and of all apps, to keep them out of what leaves the computer. */
export function listSecretValues(root: string): string[] {
  const values = globSync('*/secrets/*.v2.json', { cwd: root }).flatMap((file) => {
    const [appId = ''] = file.split(/[\\/]/);
    const value = readAppSecret(root, appId, basename(file, '.v2.json'));
    return value === null ? [] : secretsIn(value);
  });
  return [...new Set(values)].filter((value) => value.length >= MIN_SECRET_LENGTH);
}

/** Some hold a list of records with a key each. */
function secretsIn(value: string): string[] {
  const found: string[] = [];
  try {
    JSON.parse(value, (name, part) => {
      if (isText(part) && /key|token|secret|password/i.test(name)) found.push(part);
      return part;
    });
  } catch {
    return [value];
  }
  return found;
}

export const hasLegacyEncryptedSecret = (root: string, appId: string, key: string): boolean =>
  existsSync(fileOf(root, appId, key, 'enc'));

/** Call only with the user's consent: `decryptLegacy` may show the system's password prompt. */
export function migrateLegacyEncryptedSecret(
  root: string,
  appId: string,
  key: string,
  decryptLegacy: (bytes: Buffer) => string,
): string | null {
  const file = fileOf(root, appId, key, 'enc');
  try {
    const value = decryptLegacy(readFileSync(file));
    writeAppSecret(root, appId, key, value);
    removeQuietly(file);
    return value;
  } catch (error) {
    warn(`legacy .enc migration failed for ${appId}/${key}`, error);
    return null;
  }
}

export function deleteAppSecret(root: string, appId: string, key: string): void {
  for (const ending of ['v2.json', 'txt', 'enc'] as const) {
    removeQuietly(fileOf(root, appId, key, ending));
  }
}

/** Secrets of versions that wrote plain text; the first read encrypts them. */
function readPlainSecret(root: string, appId: string, key: string): string | null {
  let value: string;
  try {
    value = readFileSync(fileOf(root, appId, key, 'txt'), 'utf8');
  } catch {
    return null;
  }
  try {
    writeAppSecret(root, appId, key, value);
  } catch (error) {
    warn(`auto-migrate plaintext to v2 failed for ${appId}/${key}`, error);
  }
  return value;
}

function readEnvelope(file: string): SecretEnvelope | undefined {
  try {
    const read: unknown = JSON.parse(readFileSync(file, 'utf8'));
    const isEnvelope =
      isRecord(read) &&
      read.version === 2 &&
      read.alg === 'aes-256-gcm' &&
      [read.iv, read.tag, read.ciphertext].every((part) => typeof part === 'string');
    return isEnvelope ? (read as unknown as SecretEnvelope) : undefined;
  } catch {
    return undefined;
  }
}

function decrypt({ iv, tag, ciphertext }: SecretEnvelope, masterKey: Buffer): string {
  const decipher = createDecipheriv('aes-256-gcm', masterKey, Buffer.from(iv, 'base64'), {
    authTagLength: 16,
  });
  decipher.setAuthTag(Buffer.from(tag, 'base64'));
  const plain = [decipher.update(Buffer.from(ciphertext, 'base64')), decipher.final()];
  return Buffer.concat(plain).toString('utf8');
}

let known: { root: string; masterKey: Buffer } | undefined;

/** A damaged key file stays as it is, and writes fail: a new key would lose every secret. */
function getMasterKey(root: string): Buffer {
  if (known?.root === root) return known.masterKey;
  mkdirSync(root, { recursive: true });
  const masterKey = readMasterKey(root) ?? createMasterKey(root);
  known = { root, masterKey };
  return masterKey;
}

const masterKeyFile = (root: string) => join(root, '.secret-store-key');

function readMasterKey(root: string): Buffer | undefined {
  try {
    const text = readFileSync(masterKeyFile(root), 'utf8').trim();
    const bytes = Buffer.from(text, 'base64');
    return bytes.length === 32 && bytes.toString('base64') === text ? bytes : undefined;
  } catch {
    return undefined;
  }
}

function createMasterKey(root: string): Buffer {
  const masterKey = randomBytes(32);
  const file = masterKeyFile(root);
  try {
    createFileSync(file, masterKey.toString('base64'), { mode: 0o600 });
  } catch (error) {
    // Another process may have created the key first.
    const theirs = readMasterKey(root);
    if (theirs) return theirs;
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    reportOnce('secret-key', file);
    throw new Error(
      `EEXIST: the key file ${file} is damaged. Restore it from a backup, or delete it and enter your keys again.`,
    );
  }
  chmodOwnerOnly(file);
  return masterKey;
}

function replaceOwnerOnly(file: string, text: string): void {
  replaceFileSync(file, text, { mode: 0o600, flush: true });
  chmodOwnerOnly(file);
}

let hasWarnedOnWindows = false;

function chmodOwnerOnly(file: string): void {
  try {
    chmodSync(file, 0o600);
  } catch {
    if (process.platform !== 'win32' || hasWarnedOnWindows) return;
    hasWarnedOnWindows = true;
    console.warn(
      '[app-secret-store] chmod 0o600 unsupported on Windows; secret file inherits parent ACL',
    );
  }
}

function fileOf(root: string, appId: string, key: string, ending: 'v2.json' | 'txt' | 'enc') {
  return join(root, sanitizeSegment(appId), 'secrets', `${sanitizeSegment(key)}.${ending}`);
}

function sanitizeSegment(name: string): string {
  const safe = name.replace(/[^A-Za-z0-9@._-]/g, '_');
  return safe === '' || safe === '.' || safe === '..' ? '_' : safe;
}

function removeQuietly(file: string): void {
  try {
    rmSync(file, { force: true });
  } catch {
    // Best effort: the file is already gone, or a later call removes it.
  }
}

const reportedFiles = new Set<string>();

/** The file stays in place and is read again and again, but a dismissed notice must not return. */
function reportOnce(kind: 'secret' | 'secret-key', path: string): void {
  if (!reportedFiles.has(path)) reportDamagedFile({ kind, path });
  reportedFiles.add(path);
}

function warn(what: string, error: unknown): void {
  console.warn(`[app-secret-store] ${what}: ${messageOf(error)}`);
}
