import type { FeedbackEvent } from '../../contracts/log-events.ts';
import { getActiveAppMode, isPreinstallProbeAppId } from '../app-home/app-paths.ts';
import { getLogFacade } from './services.ts';

type SandboxEvent = Extract<FeedbackEvent, { event_type: 'sandbox_observer' }>;
export type SandboxCategory = SandboxEvent['category'];

/** Records what an app did in its sandbox, for the authoring supervision. Never throws. */
export function appendSandboxRuntimeTrace(
  appId: string,
  category: SandboxCategory,
  action: string,
  status: SandboxEvent['status'],
  detail: Record<string, unknown>,
): void {
  // A log would create a container for a package that is not installed.
  if (isPreinstallProbeAppId(appId)) return;
  // As for runtime errors. The id of a trial copy has no mode.
  const marked = getActiveAppMode(appId) === 'main' ? { ...detail, isOfMain: true } : detail;
  const event = { event_type: 'sandbox_observer', category, action, status } as const;
  getLogFacade().feedback(appId, { ...event, detail: marked }, 'main');
}
