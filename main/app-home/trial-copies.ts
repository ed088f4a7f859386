// The trial copies that are open. Tests and probes operate a copy of an app in a hidden view, so
// that nothing they do reaches the app that the user has. A copy shares the app's code, permissions
// and logs, but has data of its own: whatever stores data per app looks here first.
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import type { Page, Session } from '@kivostrell/desktop-runtime/interface';
import { isTrialCopyId, makeTrialCopyId } from '../../contracts/package/trial-copy-id.ts';
import { getUserDataDir } from '../core/paths.ts';

export interface TrialCopyData {
  readonly id: string;
  /** The app that this is a copy of. */
  readonly appId: string;
  /** Web storage in memory, apart from that of the app's own view. */
  readonly session: Session;
  /** Gets each new page of the copy, which then loads the app. */
  preparePage?: (page: Page) => void;
  /** Called after each load. True if the page must load again, now that its databases are there. */
  fillLargeStorage?: (page: Page) => Promise<boolean>;
  /** The user's app has data that could not be copied, so what fails here may work there. */
  lacksData: boolean;
  /** The key-value storage, as JSON text. */
  readonly values: Map<string, string>;
  readonly secrets: Map<string, string>;
  clipboardText: string;
  /** It runs the edited files, whichever version the user sees. */
  readonly isOfBranch: boolean;
  /** The user's request, for an app that it has just created. */
  readonly newAppRequest: string | undefined;
  /** Until a test begins to use the page. Set it again before the page is loaded anew. */
  isLoading: boolean;
  /** What the page has requested meanwhile, such as "GET http://hub.local/lamps". */
  readonly loadRequests: Set<string>;
  /** The calls and requests that were not let out, each once. */
  readonly heldBack: Set<string>;
  /** It began without the user's data. */
  readonly isEmpty?: boolean;
  /** What time it is for its database. Undefined for the real time. */
  now?: number;
  /** What servers answer, by a part of the address. */
  replies?: Record<string, ServerReply>;
  /** The file that its next file dialog returns. */
  pickedFile?: string | undefined;
}

export interface ServerReply {
  status: number;
  body: unknown;
}

const copies = new Map<string, TrialCopyData>();

/** Everything that copies have on disk. The next start removes what a crash leaves here. */
export const getTrialCopiesFolder = () => join(getUserDataDir(), 'trial-copies');

/** Undefined for an app itself. A copy that has ended must not get the folders of an app either. */
export const findTrialFolder = (id: string): string | undefined =>
  isTrialCopyId(id) ? join(getTrialCopiesFolder(), id) : undefined;

export function addTrialCopy(
  given: Pick<TrialCopyData, 'appId' | 'session' | 'newAppRequest' | 'isOfBranch' | 'isEmpty'>,
): TrialCopyData {
  const id = makeTrialCopyId(randomUUID());
  const copy: TrialCopyData = {
    ...given,
    id,
    values: new Map(),
    secrets: new Map(),
    clipboardText: '',
    lacksData: false,
    isLoading: true,
    loadRequests: new Set(),
    heldBack: new Set(),
  };
  copies.set(id, copy);
  return copy;
}

export const removeTrialCopy = (id: string) => copies.delete(id);

export const findTrialCopy = (id: string | undefined): TrialCopyData | undefined =>
  id === undefined ? undefined : copies.get(id);

/** The app whose code, permissions and logs count for this id: for all but copies, the id itself. */
export const originalIdOf = (id: string): string => copies.get(id)?.appId ?? id;
