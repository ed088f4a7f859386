// The host repeats `init` with every change of theme or model, so applying it must be harmless.
import { concreteProtocols } from '@kivostrell/protocol-proxy/protocols';
import { isSafeId } from '../../../contracts/authoring/ids.ts';
import type { PageInitConfig } from '../../../contracts/authoring/page-messages.ts';
import type { RoutingCallConfig } from '../../../contracts/authoring/run-request.ts';
import { isOneOf, isText, trimmed } from '../../../contracts/records.ts';
import { normalizeAppTitle } from '../cards/done-payload.ts';
import { setReadOnly } from '../composer/input.ts';
import { openConversation } from '../conversation.ts';
import { queueOwedMessages, reportLostMessages } from '../owed-messages.ts';
import { readStoredSeq } from '../persistence/page-copy.ts';
import { resumeRun } from '../run/driver.ts';
import { settleOpenWork } from '../run/end-run.ts';
import { getState, type PageConfig, setState } from '../state.ts';
import { postToHost } from './channel.ts';
import { followPreferences } from './preferences.ts';
import { startReportingWork } from './report-work.ts';
import { storeRuntimeMode } from './runtime-mode.ts';

const routeFields = ['cliId', 'model', 'apiKey', 'baseUrl', 'endpointPath', 'protocol'] as const;

export function applyInit(init: PageInitConfig): void {
  followPreferences(init);
  setReadOnly(init.readOnly === true);
  storeRuntimeMode();
  const isNew = isText(init.appId) && init.appId !== getState().config.appId;
  if (isNew) openConversation(init);
  setState(({ config }) => ({ config: mergeConfig(config, init) }));

  const { run, endedRunIds, pendingCreate, pendingRequests } = getState();
  // With a new id, the same conversation may be in the middle of a message.
  const isLoaded = isNew && pendingRequests === 0;
  const { resumeRunId } = init;
  if (!run && isSafeId(resumeRunId) && !endedRunIds.includes(resumeRunId)) {
    if (isLoaded) queueOwedMessages();
    // The page's own copy of the transcript can be ahead of the host's.
    const hostSeq = Math.floor(Number(init.resumeAfterSeq));
    const storedSeq = readStoredSeq(init.appId, resumeRunId);
    resumeRun(resumeRunId, Math.max(Number.isFinite(hostSeq) ? hostSeq : 0, storedSeq));
  } else if (!run && !pendingCreate) {
    settleOpenWork('canceled');
    if (isLoaded) reportLostMessages();
  }
  postToHost({ type: 'ready' });
  startReportingWork();
}

function mergeConfig(config: PageConfig, init: PageInitConfig): PageConfig {
  const route = { ...config.route, ...readRoute(init) };
  route.cliId ||= config.route.cliId;
  route.model ||= config.route.model;
  const understandingRoute = readRoute(init.understandingConfig ?? {});
  if (!isOneOf(concreteProtocols, understandingRoute.protocol)) delete understandingRoute.protocol;
  const appName = trimmed(init.appName);
  return {
    appId: config.appId,
    appName: normalizeAppTitle(appName) || appName || config.appName,
    aliasAppId: trimmed(init.transcriptAliasFromAppId) || config.aliasAppId,
    existingApp: init.existingApp === true,
    route,
    upstreamModel: trimmed(init.upstreamModel),
    understandingRoute,
    cliAuthoringMode: init.cliAuthoringMode,
  };
}

function readRoute(source: RoutingCallConfig): RoutingCallConfig {
  const given = routeFields.filter((field) => typeof source[field] === 'string');
  return Object.fromEntries(given.map((field) => [field, trimmed(source[field])]));
}
