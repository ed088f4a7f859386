// Installs an app that a completed run has written: patch, check, register, then show or repair it.
import type { DeliveryCheck } from '../../contracts/ipc/app-delivery.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { isText } from '../../contracts/records.ts';
import { desktopAPI } from '../desktop-api.ts';
import { logViolations, sha256 } from '../log-client.ts';
import { appNameOf, type KivoAppEntry } from '../store/apps/app-entry.ts';
import { APP_CONTENT_UPDATED_EVENT, dispatchAppEvent } from '../store/apps/app-events.ts';
import { useAppStore } from '../store/apps/app-store.ts';
import { useKivoAgentBridge } from '../store/bridge-store.ts';
import { useBuildProgress } from '../store/build-progress.ts';
import { useChatStore } from '../store/chat/chat-store.ts';
import { t } from '../store/translate.ts';
import { placeShown } from '../store/ui/navigation-slice.ts';
import { useUIStore } from '../store/ui/ui-store.ts';
import { isUserWriting } from '../store/ui/user-writing.ts';
import {
  applyMarkerPatch,
  beginDebugAttempt,
  type ReadyMarker,
  type Refusal,
  refusePlaceholder,
} from './delivery/apply-patch.ts';
import { displayNameOf, findInstalledApp, openBuildSession } from './delivery/build-tracking.ts';
import { parseSelectedElementUpdateMessage } from './delivery/element-update.ts';
import { notifyAndRefresh } from './install-notice.ts';
import { engineMarker } from './markers.ts';
import { runs } from './run-dispatch.ts';
import { type ChatPlace, isFromUser, type PendingRun } from './run-types.ts';

/** The work that a user asked for. It outlives its run while repair runs complete it. */
interface Order {
  appId: string;
  /** The run that first changed the app. */
  runId: string;
  /** The chat that it came from. Repair runs speak in the app's own chat. */
  agentId: string;
  /** The app whose chat that is. */
  chatAppId: string;
  /** False for a repair that the desktop began by itself. */
  isFromUser: boolean;
  /** The app as it was before; undefined for a new one. */
  previous: KivoAppEntry | undefined;
  change: string;
  /** A version with defects has replaced the one that was open. */
  isRegistered?: boolean;
}

const ordersInRepair = new Map<string, Order>();
const appReadyInFlight = new Set<string>();
const MAX_PROBLEMS_SHOWN = 5;

const progress = () => useBuildProgress.getState();

/** Whether the run was sent to repair a delivery, which must then be checked again in any case. */
export const isDeliveryRepair = ({ appId, source }: PendingRun) =>
  source === 'feedback' && ordersInRepair.has(appId);

export function findOrderingChat(appId: string): ChatPlace | undefined {
  const order = ordersInRepair.get(appId);
  return order && { appId: order.chatAppId, agentId: order.agentId };
}

/** Never throws. */
export async function handleKivoAgentAppReady(
  run: PendingRun,
  appId: string,
  marker: ReadyMarker,
): Promise<void> {
  if (appReadyInFlight.has(appId)) {
    console.warn(`[KivoAgent] handleKivoAgentAppReady already in-flight for ${appId} — skipping`);
    return;
  }
  console.log(
    `[KivoAgent:install] ▶ KIVO_APP_READY → appId=${appId} op=${run.op} editPatch=${Boolean(marker.editPatch)}`,
  );
  appReadyInFlight.add(appId);
  const order = takeOrder(run, appId, marker);
  try {
    const refusal = await install(run, order, marker);
    if (refusal) await repairOrGiveUp(run, order, refusal);
  } catch (error) {
    await giveUp(order, [messageOf(error)]);
  } finally {
    appReadyInFlight.delete(appId);
  }
}

function takeOrder(run: PendingRun, appId: string, marker: ReadyMarker): Order {
  const continued = run.source === 'feedback' ? ordersInRepair.get(appId) : undefined;
  ordersInRepair.delete(appId);
  if (continued) return continued;
  const { runId, agentId, source, message, op } = run;
  const text = source === 'chat' && typeof message === 'string' ? message : op;
  const request = parseSelectedElementUpdateMessage(text).userRequest;
  const change = (isText(marker.summary) ? marker.summary : request).slice(0, 200);
  return {
    appId,
    runId,
    agentId,
    chatAppId: run.appId,
    isFromUser: isFromUser(run),
    previous: findInstalledApp(appId),
    change,
  };
}

async function install(
  run: PendingRun,
  order: Order,
  marker: ReadyMarker,
): Promise<Refusal | undefined> {
  const { appId, agentId } = order;
  const placeholder = refusePlaceholder(appId, marker);
  if (placeholder) return placeholder;
  progress().setPackaging('kivoagent', appId, agentId);
  const badPatch = await applyMarkerPatch(appId, run.op, marker);
  if (badPatch) return badPatch;

  const round = runs.feedback.roundsOf(appId) + 1;
  const check = await desktopAPI()?.appDeliveryCheck?.(appId, round, order.runId);
  if (!check?.ok) throw new Error(check?.error ?? t('bridge.engineMissing'));
  // The check takes a while, and the user may have pressed Stop meanwhile.
  if (runs.isAbandoned(run.runId)) return { problems: [] };
  const { defects, violations } = check;
  if (violations) logViolations(appId, check.contentHash, violations);
  if (isText(marker.signature) && !marker.editPatch) {
    // A reported error that was repaired in the files themselves rather than by a patch.
    const reportResult = beginDebugAttempt(appId, run.op, marker, order.change);
    reportResult?.(defects?.isBroken ? 'failed' : 'resolved', 'files edited');
  }
  // The version that is open keeps running.
  if (defects?.isBroken) return defects;

  progress().setInstalling('kivoagent', appId, agentId);
  const isHeldBack = runs.feedback.holdsBack(appId, run.op);
  const isFinal = !defects || isHeldBack;
  const isAsked = !isHeldBack && (!check.question || runs.feedback.hasRoundsLeft(appId));
  const { app, isWaiting } = await register(order, check, isFinal, isAsked);
  order.isRegistered = true;
  if (!isFinal) return defects;
  if (defects) runs.feedback.add(defects.feedback, appId, run.op);
  else noteChecked(appId);
  await present(order, app, isWaiting, check);
  if (check.question && isAsked) runs.feedback.add(check.question, appId);
  return undefined;
}

/** Saved with the card of the app. If the program is closed then, its other apps are still to be checked. */
const noteChecked = (appId: string) =>
  useKivoAgentBridge.setState(({ checkedAppIds }) => ({
    checkedAppIds: [...checkedAppIds, appId],
  }));

async function register(
  { appId, runId, change }: Order,
  check: DeliveryCheck,
  isFinal: boolean,
  isAsked: boolean,
): Promise<{ app: KivoAppEntry; isWaiting: boolean }> {
  const store = useAppStore.getState();
  const before = findInstalledApp(appId);
  const accepted = await desktopAPI()?.appDeliveryAccept?.(appId, {
    runId,
    isNew: !before,
    isFinal,
    isAsked,
    change,
    previousHash: sha256(before?.package.html ?? ''),
    newHash: check.contentHash,
  });
  if (accepted?.ok === false) throw new Error(accepted.error);
  const app = (await store.refreshAppFromDisk(appId)) && store.getApp(appId);
  if (!app) throw new Error(t('bridge.appUnreadable'));
  store.removePendingApp(appId);
  if (before) dispatchAppEvent(APP_CONTENT_UPDATED_EVENT, appId, { op: 'update' });
  return { app, isWaiting: accepted?.isWaiting === true };
}

/**
 * Opens the app for the user who asked for it, unless they are writing or have turned elsewhere. While
 * the change waits, they would see the app without it.
 */
async function present(
  { appId, agentId, isFromUser, previous }: Order,
  app: KivoAppEntry,
  isWaiting: boolean,
  { tested, changedJourneys }: DeliveryCheck,
): Promise<void> {
  const isWriting = await isUserWriting(progress().sessions.kivoagent?.startedAt);
  const ui = useUIStore.getState();
  const { selectedAppId, selectKivo, locale } = ui;
  const { addNewBadge, addUpdateBadge } = useAppStore.getState();
  if (isWaiting) progress().clearSession('kivoagent');
  else progress().setDone('kivoagent', appId, agentId);
  const isShown = isFromUser && placeShown(ui) === 'chat' && !isWriting;
  if (isShown && !isWaiting) selectKivo(appId);
  else if (selectedAppId !== appId && !isWaiting) (previous ? addUpdateBadge : addNewBadge)(appId);
  notifyAndRefresh(appId, previous ? 'update' : 'create', appNameOf(app, locale), {
    ...(isWaiting ? { isWaiting } : { previousHtml: previous?.package.html, newPkg: app.package }),
    agentId,
    tested,
    changedJourneys,
  });
}

async function repairOrGiveUp(
  run: PendingRun,
  order: Order,
  { problems, feedback }: Refusal,
): Promise<void> {
  if (runs.isAbandoned(run.runId)) return restorePreviousVersion(order);
  const { appId, agentId, previous } = order;
  // Feedback on an update may be held back to spare the user's edits, but these were not installed.
  const op = run.op === 'update' ? 'debug' : run.op;
  if (!feedback || !runs.feedback.add(feedback, appId, op)) {
    return giveUp(order, problems);
  }
  ordersInRepair.set(appId, order);
  progress().clearSession('kivoagent');
  openBuildSession(appId, agentId, previous ? 'update' : 'create');
  progress().updatePhase('kivoagent', 'fixing');
  if (run.source !== 'feedback') addToChat(agentId, t('bridge.repairingApp'));
}

/** The repair run itself failed. Its error card is in the app's chat, which the user may not see. */
export function abandonRepair(appId: string): void {
  const order = ordersInRepair.get(appId);
  ordersInRepair.delete(appId);
  if (order) void giveUp(order, [t('bridge.repairInterrupted')]);
}

/** The user has pressed Stop, which also drops the repairs that were waiting. */
export function cancelRepairs(): void {
  for (const order of ordersInRepair.values()) void restorePreviousVersion(order);
  ordersInRepair.clear();
}

/** A new app keeps its files, so that the user can ask for another try. Never throws. */
async function restorePreviousVersion(order: Order): Promise<void> {
  const { appId, runId, previous, isRegistered } = order;
  if (!previous) return;
  const reply = await desktopAPI()?.appDeliveryReject?.(appId, runId).catch(console.warn);
  if (!reply?.ok || !reply.isUndone || !isRegistered) return;
  await useAppStore.getState().refreshAppFromDisk(appId);
  dispatchAppEvent(APP_CONTENT_UPDATED_EVENT, appId, { op: 'update' });
}

async function giveUp(order: Order, problems: string[]): Promise<void> {
  const { appId, agentId } = order;
  progress().setError('kivoagent', appId, problems[0], agentId);
  const shown = problems.slice(0, MAX_PROBLEMS_SHOWN);
  const card = { appId, name: displayNameOf(appId), problems: shown };
  addToChat(agentId, engineMarker('APP_REJECTED', card));
  await restorePreviousVersion(order);
}

const addToChat = (agentId: string, content: string) =>
  useChatStore.getState().addMessage(agentId, { role: 'assistant', content });
