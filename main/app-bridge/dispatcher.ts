// Checks every call of an app page and routes it to its family.
import { parsePayload } from '../../contracts/app-bridge/actions.ts';
import { isBrokerAction, toDeviceFailure } from '../../contracts/app-bridge/device-result.ts';
import { BridgeError, type BridgeErrorReply } from '../../contracts/app-bridge/errors.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { isTrialCopyId } from '../../contracts/package/trial-copy-id.ts';
import { isRecord, recordOf, textOf } from '../../contracts/records.ts';
import { HELD_BACK, POP_UP_REFUSAL } from '../../contracts/review/trial-errors.ts';
import { findAnswer } from '../app-access/answers.ts';
import { askForNetwork } from '../app-access/consent.ts';
import { isUnattended } from '../app-access/unattended.ts';
import { bringOnline } from '../app-content/offline-page.ts';
import { isPreinstallProbeAppId } from '../app-home/app-paths.ts';
import { findTrialCopy } from '../app-home/trial-copies.ts';
import { noteDataChange } from '../app-views/framed-pages.ts';
import { requireConsent } from '../app-views/require-consent.ts';
import { RateLimit } from '../core/rate-limit.ts';
import type { Caller } from '../ipc/registry.ts';
import { appendSandboxRuntimeTrace } from '../logs/sandbox-trace.ts';
import { authorize, findRightToConfirm } from './app-rights.ts';
import { noteCall } from './call-watch.ts';
import type { ActionFamily, ServedAction } from './family.ts';
import { answerTrialCopy, holdBack, isImitated } from './trial-copy-calls.ts';
import { removeTrialDataWhenGone } from './trial-data.ts';

/** The last one has the shell ask the user whether the main chat may run the task. */
const actionsThatPopUp = ['fs.pick', 'fs.bookmark.pick', 'notification.show', 'a2a.sendToMain'];
/** Their payload has the server's address. */
const actionsThatConnect = ['fetch', 'host.network.fetch', 'ws.connect'];
/** To programs, devices and other computers, also by what an earlier call has opened. */
const actionsThatReachOut =
  /^(?:host\.process\.(?!stream\.(?:abort|replay)$)|(?:ws|net|rtc|device)\.)/;
const actionsThatStore = /^(?:(?:host\.)?storage|db)\.(?:set|remove|exec)$|^fs\.appWrite$/;
/** The bridge script paces an app's calls; only slow ones can pile up this far. */
const maxUnansweredCalls = 1024;
/** Apps make many short calls, also while nobody uses them. */
const slowCallMs = 1000;

export class BridgeDispatcher {
  readonly #actions: ReadonlyMap<string, ServedAction>;
  /** When the calls under way began, by app. */
  readonly #unanswered = new Map<string, number[]>();
  /** A trace is a synchronous write to the app's log. */
  readonly #traces = new RateLimit(20, 1000);

  constructor(families: readonly ActionFamily[]) {
    this.#actions = new Map(families.flat());
  }

  /** Never rejects. The call belongs to the app that owns the sending page. */
  async invoke(frame: Caller, name: unknown, payload: unknown): Promise<unknown> {
    const { appId } = frame;
    if (!appId) return errorReply(new BridgeError('UNKNOWN_APP', 'Cannot identify calling app'));
    const action = typeof name === 'string' ? name : '';
    const served = this.#actions.get(action);
    if (!served) {
      const kind = isBrokerAction(action) ? 'device-broker action' : 'action';
      return errorReply(new BridgeError('UNKNOWN_ACTION', `Unknown ${kind}: ${action}`), action);
    }

    const startedAt = performance.now();
    const unanswered = this.#unanswered.get(appId) ?? [];
    this.#unanswered.set(appId, unanswered);
    unanswered.push(startedAt);
    const noteEnd = noteCall(appId, action, payload);
    try {
      if (unanswered.length > maxUnansweredCalls) {
        throw new BridgeError('RATE_LIMITED', 'Too many calls are waiting for their reply');
      }
      const reply = await serve({ appId, frame, action, served }, payload);
      const hasNoEffect = isRecord(reply) && reply.changes === 0;
      if (actionsThatStore.test(action) && !hasNoEffect) noteDataChange(frame);
      this.#trace(appId, action, served, payload);
      noteEnd();
      return reply;
    } catch (error) {
      const reply = errorReply(error, action);
      noteEnd(reply.message);
      this.#trace(appId, action, served, payload, reply);
      return reply;
    } finally {
      unanswered.splice(unanswered.indexOf(startedAt), 1);
    }
  }

  /** Whether a page of the app waits for something that takes time, such as an answer of the model. */
  isWorkingFor(appId: string): boolean {
    const isSlow = (startedAt: number) => performance.now() - startedAt > slowCallMs;
    return this.#unanswered.get(appId)?.some(isSlow) ?? false;
  }

  #trace(
    appId: string,
    action: string,
    { traceAs }: ServedAction,
    payload: unknown,
    failure?: BridgeErrorReply,
  ): void {
    const category = traceAs ?? (failure?.__error === 'PERMISSION_DENIED' && 'permission');
    if (!category || !this.#traces.allows(appId)) return;
    const path = isRecord(payload) && payload.path;
    // Apps look for optional files; the supervision would count that as a blocking error.
    const isHarmless = failure?.__error === 'NOT_FOUND' || failure?.message === HELD_BACK;
    const status = failure && !isHarmless ? 'error' : 'ok';
    appendSandboxRuntimeTrace(appId, category, action, status, {
      ...(typeof path === 'string' && { requestedPath: path.slice(0, 1000) }),
      ...(failure && { errorCode: failure.__error, message: failure.message.slice(0, 1000) }),
    });
  }
}

async function serve(
  call: { appId: string; frame: Caller; action: string; served: ServedAction },
  given: unknown,
): Promise<unknown> {
  const { appId, frame, action, served } = call;
  const copy = findTrialCopy(appId);
  if (!copy && isTrialCopyId(appId)) throw new BridgeError('UNKNOWN_APP', 'The test has ended');
  if (served.prepare && !copy) await served.prepare(appId);
  if (actionsThatConnect.includes(action) && frame.isTestLoad) return waitInVain(frame);
  if (actionsThatConnect.includes(action) && frame.isOffline) throw refuseOffline(appId);
  if (actionsThatConnect.includes(action) && !copy) {
    await askForNetwork(appId, textOf(recordOf(given).url));
  }
  const capabilities = authorize(appId, action, served.definition);
  // An app id in the payload changes nothing: a copied or imported app still names its original.
  const payload = parsePayload(served.definition, given);
  const right = findRightToConfirm(action, served.definition, capabilities);
  if (copy) {
    if (right && !isImitated(action) && !findAnswer(appId, right)) throw holdBack(copy, action);
    const serveIt = served.handle.bind(served);
    return answerTrialCopy(action, { appId, capabilities, frame, copy, payload, serve: serveIt });
  }
  if (isUnattended(appId) && actionsThatPopUp.includes(action)) {
    throw new BridgeError('PERMISSION_DENIED', POP_UP_REFUSAL);
  }
  // The user's yes was for the app, and not for an agent's script in its page.
  if (frame.isOffline && (right || actionsThatReachOut.test(action))) throw refuseOffline(appId);
  if (right) await requireConsent({ appId, frame }, right);
  if (isPreinstallProbeAppId(appId)) removeTrialDataWhenGone(appId, frame);
  return served.handle(payload, { appId, capabilities, frame });
}

function refuseOffline(appId: string): BridgeError {
  bringOnline(appId);
  return new BridgeError('PERMISSION_DENIED', 'This page is offline until it loads again');
}

/** As for a slow server: many working apps don't expect a refusal, and would seem broken. */
const waitInVain = (frame: Caller) =>
  new Promise<never>((_, reject) =>
    frame.onGone(() => reject(new BridgeError('NETWORK_ERROR', HELD_BACK))),
  );

/** A device action's failure has both shapes, so that either check finds it. */
function errorReply(error: unknown, action = ''): BridgeErrorReply {
  const code = error instanceof BridgeError ? error.code : 'BRIDGE_ERROR';
  return {
    __error: code,
    message: messageOf(error),
    ...(isBrokerAction(action) && toDeviceFailure(error)),
  };
}
