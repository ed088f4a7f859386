// What the pages of trial copies may call. Calls on the copy's own data are served as usual. What
// would reach the user, another program or a server is held back, and answered as without a network.
import { randomUUID } from 'node:crypto';
import { readFile, stat } from 'node:fs/promises';
import { basename } from 'node:path';
import { shouldBlockNetworkRequest } from '@kivostrell/node-kit/address-guard';
import type { LaunchRequest } from '../../contracts/app-bridge/actions/processes.ts';
import { BridgeError } from '../../contracts/app-bridge/errors.ts';
import { isRecord } from '../../contracts/records.ts';
import { HELD_BACK } from '../../contracts/review/trial-errors.ts';
import { isNetworkHeld } from '../app-access/allowed-capabilities.ts';
import { findTrialCopy, type TrialCopyData } from '../app-home/trial-copies.ts';
import { isHomeAddress, mayLeave } from '../trial-copy/held-back.ts';
import { copyFilesOnce, staysInCopy } from '../trial-copy/programs.ts';
import { readPicked } from './families/picker.ts';
import type { BridgeCall, ServedAction } from './family.ts';

interface TrialCall extends BridgeCall {
  copy: TrialCopyData;
  payload: unknown;
  serve: ServedAction['handle'];
}

/** Served as usual: they only read, or they change only the copy's own data. */
const harmlessActions =
  /^(?:(?:host\.)?storage\.|db\.|fs\.app|system\.get|host\.desktop\.metrics$|host\.fs\.(?:read|stat|list)$|host\.process\.(?:runtime\.ensure|stream\.)|broker\.ready$|stream\.(?:un)?subscribe$)/;

const readClipboard = ({ copy }: TrialCall) => ({ ok: true, text: copy.clipboardText });
const writeClipboard = ({ copy, payload }: TrialCall) => {
  const text = isRecord(payload) ? payload.text : payload;
  if (typeof text === 'string') copy.clipboardText = text;
  return { ok: true, type: typeof text === 'string' ? 'text/plain' : 'image/png' };
};
/** The copy begins without files, and reads those of the app until it has written its own. */
const readAppFile = async (call: TrialCall) => {
  try {
    return await call.serve(call.payload, call);
  } catch (error) {
    const isMissing = error instanceof BridgeError && error.code === 'NOT_FOUND';
    if (!isMissing || call.copy.isEmpty) throw error;
    return call.serve(call.payload, { ...call, appId: call.copy.appId });
  }
};
const runProgram = async (call: TrialCall) => {
  const request = call.payload as LaunchRequest;
  if (!staysInCopy(call.copy, request)) throw holdBack(call.copy, request.command);
  if (!call.copy.isEmpty) await copyFilesOnce(call.copy);
  if (!findTrialCopy(call.copy.id)) throw new BridgeError('UNKNOWN_APP', 'The test has ended');
  return call.serve(call.payload, call);
};
const fetchUnlessHeldBack = async (call: TrialCall) => {
  const { url, method = 'GET' } = call.payload as { url: string; method?: string };
  const reply = Object.entries(call.copy.replies ?? {}).find(([part]) => url.includes(part));
  if (reply) {
    const [, { status, body }] = reply;
    return { ok: status === 200, status, statusText: '', headers: {}, body };
  }
  // Without the capability nothing leaves either, and the app has to learn the reason.
  const { blocked } = shouldBlockNetworkRequest(url, call.capabilities);
  const passes =
    !isNetworkHeld(call.appId) && mayLeave(call.copy, method, url, await isHomeAddress(url));
  if (!blocked && !passes) throw holdBack(call.copy, `${method} ${url}`);
  return call.serve(call.payload, call);
};
const pickFile = async ({ copy }: TrialCall) => {
  const { pickedFile } = copy;
  if (!pickedFile) throw holdBack(copy, 'fs.pick');
  copy.pickedFile = undefined;
  const { size } = await stat(pickedFile);
  const file = { name: basename(pickedFile), size, filePath: pickedFile };
  return readPicked(file, (path) => readFile(path));
};

const answers: Record<string, (call: TrialCall) => unknown> = {
  'fs.appRead': readAppFile,
  'fs.pick': pickFile,
  'host.process.spawn': runProgram,
  'host.process.stream.spawn': runProgram,
  fetch: fetchUnlessHeldBack,
  'host.network.fetch': fetchUnlessHeldBack,
  'clipboard.read': readClipboard,
  'host.clipboard.read': readClipboard,
  'clipboard.write': writeClipboard,
  'host.clipboard.write': writeClipboard,
  'notification.show': () => ({ ok: true, notificationId: randomUUID() }),
  // The user's own secrets stay out of tests, whose findings reach the model.
  'auth.getSecret': ({ copy, payload }) => {
    const { key } = payload as { key: string };
    return { ok: true, value: copy.secrets.get(key) ?? null };
  },
  'auth.setSecret': ({ copy, payload }) => {
    const { key, value } = payload as { key: string; value: string | null };
    if (value === null) copy.secrets.delete(key);
    else copy.secrets.set(key, value);
    return { ok: true };
  },
  // Counts towards the app's own token budget.
  'llm:complete': (call) => call.serve(call.payload, { ...call, appId: call.copy.appId }),
};

/** Answered from the copy's own clipboard, so that it takes nothing from the user. */
export const isImitated = (action: string) => action.endsWith('clipboard.read');

export function answerTrialCopy(action: string, call: TrialCall): unknown {
  const answer = Object.hasOwn(answers, action) ? answers[action] : undefined;
  if (answer) return answer(call);
  if (harmlessActions.test(action)) return call.serve(call.payload, call);
  throw holdBack(call.copy, action);
}

export function holdBack({ heldBack }: TrialCopyData, what: string): BridgeError {
  heldBack.add(what);
  return new BridgeError('NETWORK_ERROR', HELD_BACK);
}
