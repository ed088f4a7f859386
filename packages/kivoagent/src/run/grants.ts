// Permissions that the user has granted, either for the engine's lifetime or permanently.
import { join } from 'node:path';
import type { PermissionGrant } from '../events.ts';
import { readJson, writePrivate } from '../files/state-file.ts';

export class Grants {
  readonly #path: string;
  readonly #session = new Set<string>();
  #always: Set<string> | undefined;

  constructor(dir: string) {
    this.#path = join(dir, 'grants.json');
  }

  isGranted(appId: string, scope: string, target: string): boolean {
    const key = keyOf(appId, scope, target);
    return this.#session.has(key) || this.#lasting().has(key);
  }

  add(grant: PermissionGrant, appId: string, scope: string, target: string): void {
    const key = keyOf(appId, scope, target);
    if (grant === 'session') this.#session.add(key);
    if (grant !== 'always') return;
    this.#lasting().add(key);
    writePrivate(this.#path, JSON.stringify([...this.#lasting()]));
  }

  /** The targets of the lasting ones. */
  list(appId: string): string[] {
    const grants = [...this.#lasting()].map((key): string[] => JSON.parse(key));
    return grants.flatMap(([owner, , target = '']) => (owner === appId ? target : []));
  }

  /** Without a target, all of the app's. */
  withdraw(appId: string, target?: string): void {
    const isKept = (key: string) => {
      const [owner, , granted] = JSON.parse(key);
      return owner !== appId || (target ?? granted) !== granted;
    };
    for (const key of this.#session) if (!isKept(key)) this.#session.delete(key);
    const lasting = this.#lasting();
    const kept = [...lasting].filter(isKept);
    if (kept.length === lasting.size) return;
    this.#always = new Set(kept);
    writePrivate(this.#path, JSON.stringify(kept));
  }

  #lasting(): Set<string> {
    this.#always ??= new Set(readJson<string[]>(this.#path) ?? []);
    return this.#always;
  }
}

const keyOf = (...parts: string[]) => JSON.stringify(parts);
