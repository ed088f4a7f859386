import type { Page, View } from '@kivostrell/desktop-runtime/interface';
import type { KivoCapability } from '../../contracts/capabilities/tiers.ts';
import type { ViewCompanion } from './companion.ts';
import type { GuardedPage } from './guarded-page.ts';

/** One live view. Look it up at each use: a recovery or a hibernation replaces it. */
export interface AppViewEntry {
  readonly appId: string;
  /** Whose data and permissions the page has: the app's, unless it shows an incoming preview. */
  readonly dataId: string;
  readonly view: View;
  readonly page: Page;
  /** The page, safe to use after it has died. */
  readonly wcSafe: GuardedPage;
  readonly companions: ViewCompanion[];
  /** The known capabilities that the manifest of the last load declares. */
  capabilities: readonly KivoCapability[];
  /** What the page was loaded from; undefined until it has loaded, and once it has failed. */
  source?: string | undefined;
  /** Resolves when the page that loaded last was sent its context and stored values. */
  contextDelivered?: Promise<void>;
}
