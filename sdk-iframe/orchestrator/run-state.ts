import type { TranscriptTurn } from '../../contracts/authoring/run-request.ts';
import type { Locale } from '../../contracts/texts/translator.ts';
import type { DeliveryTarget } from '../delivery/delivery-target.ts';
import type { RequestRoute } from '../model-proxy/request-route.ts';
import type { LocalReference } from '../prompts/local-references.ts';
import type { UnfinishedWork } from '../workspace/prepare.ts';
import type { RunTranslator } from './texts.ts';
import type { Timeline } from './timeline.ts';

/** A validated request to create or edit an app. */
export interface RunOrder {
  runId: string;
  appId: string;
  supersedesAppId: string | undefined;
  cwd: string;
  prompt: string;
  references: LocalReference[];
  transcript: TranscriptTurn[];
  route: RequestRoute;
  wantsSpec: boolean;
  locale: Locale;
}

export interface OrchestratorRun extends RunOrder, DeliveryTarget {
  timeline: Timeline;
  t: RunTranslator;
  unfinishedWork: UnfinishedWork | undefined;
  /** The journeys file that the run began with. */
  journeysBefore: string | undefined;
  isContentRefused: boolean;
  /** The ids of what the agent has been asked to decide about the app. */
  asked: string[];
  /** What the user has added since the run began. */
  remarks: string[];
  /** From the first `deliver` on, the branch copy may hold this run's work. */
  hasBegunInstall: boolean;
  /** Who has changed the app since then may have built on this run's work. */
  hasInstalled?: boolean;
}
