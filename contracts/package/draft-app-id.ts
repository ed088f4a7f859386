// The ids of apps that are being created. A draft keeps its id when it is installed.
import { isReverseDnsAppId } from './app-id.ts';

/** True for "app.local.app-…" and for the legacy form "APP-…". */
export function isSdkDraftAppId(id: string): boolean {
  return /^(?:APP-[A-Z0-9]+|app\.local\.app-[a-z0-9-]+)$/.test(id);
}

/** For display and drafts only: it also upper-cases valid folder names such as "io.github.x". */
export function normalizeAppId(id: string): string {
  return isReverseDnsAppId(id) ? id : id.toUpperCase();
}

/** The id under which a draft is installed: APP-Z780 becomes app.local.app-z780. */
export function normalizeInstalledDraftAppId(id: string): string {
  return isReverseDnsAppId(id) ? id : `app.local.${id.toLowerCase()}`;
}

export function createLocalAppId(knownIds: ReadonlySet<string>): string {
  const generate = (length: number) => `app.local.app-${Date.now().toString(36)}-${random(length)}`;
  for (let attempt = 0; attempt < 20; attempt++) {
    const id = generate(10);
    if (!knownIds.has(id)) return id;
  }
  return generate(16);
}

function random(length: number): string {
  const bytes = crypto.getRandomValues(new Uint8Array(length));
  return Array.from(bytes, (byte) => (byte % 36).toString(36)).join('');
}
