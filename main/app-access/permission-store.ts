// The user's decisions to grant or deny each capability of each app, kept apart from the manifests.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { replaceFileSync } from '@kivostrell/node-kit/atomic-write';
import type {
  AppPermissionEntry,
  DeclaredAppPermission,
} from '../../contracts/ipc/app-permissions.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { isRecord } from '../../contracts/records.ts';
import { reportDamagedFile } from '../core/damage-reports.ts';
import { getUserDataDir } from '../core/paths.ts';
import { setAsideDamaged } from '../core/state-file.ts';

interface PermissionRecord {
  /** Absent while the capability is held. */
  decision?: 'granted' | 'denied';
  updatedAt: string;
  /** Without a decision, it is denied until the user has been asked. */
  isHeld?: true;
  /** What a yes was given for, if that can change. */
  covers?: string | undefined;
}
type AppRecords = ReadonlyMap<string, PermissionRecord>;
type Apps = ReadonlyMap<string, AppRecords>;
interface Store {
  apps: Apps;
  /** Absent in the files of earlier versions, in which a declaration gave an app every right. */
  asksForRights: boolean;
}

const SAFE_ID_RE = /^[A-Za-z0-9._:-]{1,160}$/;

/**
 * While the file is damaged or unreadable nothing is granted, because it may hold denials. The user's
 * next change sets a damaged file aside and starts a new one.
 */
export class AppPermissionService {
  readonly #file: string;
  #store: Store | undefined;
  #hasWarned = false;

  constructor(file: string) {
    this.#file = file;
  }

  /** The declared capabilities, and any others that the user has decided on. */
  list(appId: string, declared: readonly DeclaredAppPermission[] = []): AppPermissionEntry[] {
    const id = checkId(appId, 'appId');
    const records = this.#recordsOf(id);
    const defaults = normalizeDeclared(declared);
    const stored = [...(records?.keys() ?? [])].filter((name) => SAFE_ID_RE.test(name));
    return [...new Set([...defaults.keys(), ...stored])].sort().map((capability) => {
      const record = records?.get(capability);
      if (record) return toEntry(id, capability, record);
      const granted = records !== undefined && defaults.get(capability) === true;
      return { appId: id, capability, granted, source: 'manifest-default' };
    });
  }

  isAllowed(appId: string, capability: string, defaultAllowed = true): boolean {
    const records = this.#recordsOf(checkId(appId, 'appId'));
    const record = records?.get(checkId(capability, 'capability'));
    return record ? record.decision === 'granted' : records !== undefined && defaultAllowed;
  }

  /** Undefined without a decision, or if the yes was given for something else. */
  findDecision(appId: string, capability: string, covers?: string): boolean | undefined {
    const records = this.#recordsOf(checkId(appId, 'appId'));
    if (!records) return false;
    const record = records.get(checkId(capability, 'capability'));
    if (record?.decision === 'denied') return false;
    return (record?.decision && record.covers === covers) || undefined;
  }

  isHeld(appId: string, capability: string): boolean {
    const record = this.#recordsOf(checkId(appId, 'appId'))?.get(checkId(capability, 'capability'));
    return record !== undefined && !record.decision;
  }

  filterAllowed(appId: string, declared: readonly DeclaredAppPermission[]): string[] {
    return [...normalizeDeclared(declared)]
      .filter(([capability, byDefault]) => this.isAllowed(appId, capability, byDefault))
      .map(([capability]) => capability)
      .sort();
  }

  /** Whether the apps on this computer were installed by a version that never asked. */
  get isOfEarlierVersion(): boolean {
    return this.#recordsOf('any') !== undefined && !this.#load().asksForRights;
  }

  /** Ends `isOfEarlierVersion`, as any other change does. */
  startAsking(): void {
    this.#write(this.#loadForWriting());
  }

  set(appId: string, capability: string, granted: boolean, covers?: string): AppPermissionEntry {
    const [id, name] = [checkId(appId, 'appId'), checkId(capability, 'capability')];
    const decision = granted ? 'granted' : 'denied';
    const decided: PermissionRecord = { decision, updatedAt: new Date().toISOString(), covers };
    this.#change(id, (records) => records.set(name, { ...records.get(name), ...decided }));
    return toEntry(id, name, decided);
  }

  /** Denies the capability until the user has been asked. */
  hold(appId: string, capability: string): void {
    const name = checkId(capability, 'capability');
    this.#change(appId, (records) =>
      records.set(name, { updatedAt: new Date().toISOString(), isHeld: true }),
    );
  }

  /** Undoes `hold`, unless the user has decided since. */
  release(appId: string, capability: string): void {
    if (this.isHeld(appId, capability)) {
      this.#change(appId, (records) => records.delete(capability));
    }
  }

  /** Removes the user's decision; without a capability, all of them for the app. */
  reset(appId: string, capability?: string): void {
    if (capability) checkId(capability, 'capability');
    this.#change(appId, (records) => {
      for (const [name, { isHeld, updatedAt }] of [...records]) {
        if (capability && name !== capability) continue;
        if (isHeld) records.set(name, { updatedAt, isHeld });
        else records.delete(name);
      }
    });
  }

  /** For a deleted app, whose id another one may get. What the user has denied stays denied. */
  revokeGrants(appId: string): void {
    if (!this.#recordsOf(checkId(appId, 'appId'))?.size) return;
    this.#change(appId, (records) => {
      for (const [name, { decision }] of [...records]) {
        if (decision !== 'denied') records.delete(name);
      }
    });
  }

  /** Undefined while the store can't be read. */
  #recordsOf(appId: string): AppRecords | undefined {
    try {
      return this.#load().apps.get(appId) ?? new Map();
    } catch (error) {
      if (!this.#hasWarned) {
        console.warn('[app-permissions] denying everything:', messageOf(error));
        reportDamagedFile({ kind: 'permissions-denied', path: this.#file });
      }
      this.#hasWarned = true;
      return undefined;
    }
  }

  #load(): Store {
    try {
      this.#store ??= parseStore(readFileSync(this.#file, 'utf8'));
    } catch (error) {
      const { code } = error as NodeJS.ErrnoException;
      if (code !== 'ENOENT') throw error;
      this.#store = { apps: new Map(), asksForRights: false };
    }
    return this.#store;
  }

  #loadForWriting(): Apps {
    try {
      return this.#load().apps;
    } catch (error) {
      // A read error may pass, and then the decisions are still there.
      if (!(error instanceof SyntaxError)) throw error;
      setAsideDamaged(this.#file);
      return this.#load().apps;
    }
  }

  #change(appId: string, edit: (records: Map<string, PermissionRecord>) => void): void {
    const id = checkId(appId, 'appId');
    const apps = new Map(this.#loadForWriting());
    const records = new Map(apps.get(id));
    edit(records);
    if (records.size > 0) apps.set(id, records);
    else if (!apps.delete(id)) return;
    this.#write(apps);
  }

  #write(apps: Apps): void {
    const records = Object.fromEntries(
      [...apps].map(([appId, records]) => [appId, Object.fromEntries(records)]),
    );
    const content = { version: 1, asksForRights: true, apps: records };
    replaceFileSync(this.#file, JSON.stringify(content, null, 2), { flush: true });
    this.#store = { apps, asksForRights: true };
  }
}

function parseStore(text: string): Store {
  const parsed: unknown = JSON.parse(text);
  const { apps, asksForRights } = isRecord(parsed) && parsed.version === 1 ? parsed : {};
  return {
    apps: toMap(apps, (records) => toMap(records, (record) => record as PermissionRecord)),
    asksForRights: asksForRights === true,
  };
}

function toMap<T>(table: unknown, convert: (value: unknown) => T): Map<string, T> {
  if (!isRecord(table) || !Object.values(table).every(isRecord)) {
    throw new SyntaxError('the file is not a permission store of version 1');
  }
  return new Map(Object.entries(table).map(([name, value]) => [name, convert(value)]));
}

function checkId(value: unknown, field: 'appId' | 'capability'): string {
  const id = String(value ?? '').trim();
  if (!SAFE_ID_RE.test(id)) throw new Error(`Invalid ${field}`);
  return id;
}

/** Each valid name with its default. */
function normalizeDeclared(declared: readonly DeclaredAppPermission[]): Map<string, boolean> {
  const defaults = new Map<string, boolean>();
  for (const entry of declared) {
    const given = isRecord(entry) ? entry : { capability: entry };
    const name = typeof given.capability === 'string' ? given.capability.trim() : '';
    if (SAFE_ID_RE.test(name)) defaults.set(name, given.defaultGranted !== false);
  }
  return defaults;
}

function toEntry(appId: string, capability: string, record: PermissionRecord): AppPermissionEntry {
  const { decision, updatedAt } = record;
  if (!decision) return { appId, capability, granted: false, source: 'manifest-default' };
  return { appId, capability, granted: decision === 'granted', source: 'stored', updatedAt };
}

let current: { file: string; service: AppPermissionService } | undefined;

export function getAppPermissions(): AppPermissionService {
  const file = join(getUserDataDir(), '.kivostrell', 'app-permissions.json');
  if (current?.file !== file) current = { file, service: new AppPermissionService(file) };
  return current.service;
}
