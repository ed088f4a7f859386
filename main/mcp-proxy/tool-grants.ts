// The approvals that outlast one call. They hold for one version of an app: an update asks again.
import { join } from 'node:path';
import { replaceFileSync } from '@kivostrell/node-kit/atomic-write';
import type { AppApproval } from '../../contracts/ipc/app-permissions.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { isRecord, ownValue } from '../../contracts/records.ts';
import { getShadowEntry } from '../app-index/shadow-registry.ts';
import { getUserDataDir } from '../core/paths.ts';
import { readStateFile } from '../core/state-file.ts';

export interface ToolGrant {
  /** The app that offers the tool. */
  appId: string;
  /** What is allowed, in the asker's own terms. */
  subject: string;
  /** The app whose page may call, if it is one. */
  callerAppId?: string | undefined;
}

type Versioned = ToolGrant & { version: string | undefined };

let grants: ToolGrants | undefined;
export const getToolGrants = () =>
  (grants ??= new ToolGrants(join(getUserDataDir(), 'tool-grants.json')));

export class ToolGrants {
  readonly #path: string;
  #session: Versioned[] = [];
  #always: Versioned[];

  constructor(path: string) {
    this.#path = path;
    this.#always = readGrants(path);
  }

  has(grant: ToolGrant): boolean {
    return [...this.#session, ...this.#always].some(
      (one) => holds(one) && idOf(one) === idOf(grant),
    );
  }

  /** The lasting ones for the app's tools, and those of its page. */
  list(appId: string): AppApproval[] {
    return this.#always.filter((one) => concerns(one, appId) && holds(one)).map(toApproval);
  }

  /** A session lasts until the desktop quits. */
  add(grant: ToolGrant, duration: 'session' | 'always'): void {
    const versioned = { ...grant, version: getShadowEntry(grant.appId)?.app_version };
    if (duration === 'session') this.#session.push(versioned);
    else this.#save([...this.#always, versioned]);
  }

  /** Without an id, all that was granted for the app's tools and to its page. */
  withdraw(appId: string, id?: string): void {
    const isKept = (one: ToolGrant) => !concerns(one, appId) || (id ?? idOf(one)) !== idOf(one);
    this.#session = this.#session.filter(isKept);
    if (!this.#always.every(isKept)) this.#save(this.#always.filter(isKept));
  }

  #save(always: Versioned[]): void {
    this.#always = always;
    try {
      replaceFileSync(this.#path, JSON.stringify(always, null, 2));
    } catch (error) {
      console.warn('[inline-confirm] cannot save the approvals:', messageOf(error));
    }
  }
}

const idOf = ({ appId, subject, callerAppId }: ToolGrant) =>
  JSON.stringify([appId, subject, callerAppId]);

const holds = ({ appId, version }: Versioned) => version === getShadowEntry(appId)?.app_version;

const concerns = (grant: ToolGrant, appId: string) =>
  grant.appId === appId || grant.callerAppId === appId;

const callers = {
  chat: 'toolForChat',
  'app-chat': 'toolForAgent',
  app: 'toolForApp',
  outside: 'toolForPrograms',
} as const;

/** Reads the subjects that `inline-confirm.ts` and `exposure.ts` write. */
function toApproval(grant: ToolGrant): AppApproval {
  const { appId, subject, callerAppId } = grant;
  const [, caller, tool] = /^([^:]+):[^:]+:(.+)$/s.exec(subject) ?? [];
  const kind = ownValue(callers, caller ?? '') ?? 'publicTools';
  return {
    id: idOf(grant),
    kind,
    appId,
    callerAppId,
    subject: tool === '*' ? undefined : tool,
  };
}

/** A missing or damaged file grants nothing. */
function readGrants(path: string): Versioned[] {
  const stored: Versioned[] = readStateFile(path, Array.isArray) ?? [];
  return stored.filter((grant) => isRecord(grant));
}
