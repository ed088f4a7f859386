// The approvals that outlast one call. They hold for one version of an app: an update asks again.
import { join } from 'node:path';
import { replaceFileSync } from '@kivostrell/node-kit/atomic-write';
import { messageOf } from '../../contracts/message-of.ts';
import { isRecord } from '../../contracts/records.ts';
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

  has({ appId, subject, callerAppId }: ToolGrant): boolean {
    const version = getShadowEntry(appId)?.app_version;
    return [...this.#session, ...this.#always].some(
      (one) =>
        one.appId === appId &&
        one.version === version &&
        one.subject === subject &&
        one.callerAppId === callerAppId,
    );
  }

  /** A session lasts until the desktop quits. */
  add(grant: ToolGrant, duration: 'session' | 'always'): void {
    const versioned = { ...grant, version: getShadowEntry(grant.appId)?.app_version };
    if (duration === 'session') this.#session.push(versioned);
    else this.#save([...this.#always, versioned]);
  }

  /** Removes what was granted for the app's tools, and what was granted to its page. */
  forgetApp(appId: string): void {
    const isOfOthers = (one: ToolGrant) => one.appId !== appId && one.callerAppId !== appId;
    this.#session = this.#session.filter(isOfOthers);
    if (!this.#always.every(isOfOthers)) this.#save(this.#always.filter(isOfOthers));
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

/** A missing or damaged file grants nothing. */
function readGrants(path: string): Versioned[] {
  const stored: Versioned[] = readStateFile(path, Array.isArray) ?? [];
  return stored.filter((grant) => isRecord(grant));
}
