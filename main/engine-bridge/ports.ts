import type { Page } from '@kivostrell/desktop-runtime/interface';
import type { EngineOptions, ToolRouter } from '@kivostrell/kivoagent';
import { definePorts } from '../core/ports.ts';

export const engineBridgePorts = definePorts<{
  /** Host providers for each new engine. They may be async, so that their code loads lazily. */
  providers: readonly (() => Partial<EngineOptions> | Promise<Partial<EngineOptions>>)[];
  /** Extra tools for every engine. When two routers offer the same name, the earlier one wins. */
  toolRouters: readonly ToolRouter[];
  /** Scheduled work has produced a result that an open app can receive right away. */
  onPushWaiting(appId: string): void;
  /** The page of the app's live view. */
  findAppPage(appId: string): Pick<Page, 'run' | 'confine'> | undefined;
  /** Where others use the app now. */
  findShareLink(appId: string): Promise<string | undefined>;
}>({
  findAppPage: () => undefined,
  findShareLink: async () => undefined,
  providers: [],
  toolRouters: [],
  onPushWaiting: () => {},
});
