import type { RunEventName, RunEventPayloads } from '../../contracts/authoring/run-events.ts';
import type { Locale } from '../../contracts/texts/translator.ts';
import type { ServerContext } from '../server/context.ts';

/** The run on whose behalf an app is installed, tested and promoted. */
export interface DeliveryTarget {
  server: ServerContext;
  runId: string;
  /** As the request named it; may be a draft id. */
  appId: string;
  installedAppId: string;
  /** The workspace. */
  cwd: string;
  signal: AbortSignal;
  locale: Locale;
  emit<Name extends RunEventName>(event: Name, data: RunEventPayloads[Name]): void;
  /** Adds a line to the timeline that the user reads. */
  say(line: string): void;
}
