// The handler registry for all channels. The window runtime delivers messages to `dispatchCall`
// and `dispatchSend`; tests may call these two without any window.
import type { Calls, Failure, Sends } from '../../contracts/ipc/index.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { isTrialCopyId } from '../../contracts/package/trial-copy-id.ts';
import { HELD_BACK } from '../../contracts/review/trial-errors.ts';
import { type Lazy, lazy } from '../core/lazy.ts';

/** The frame that a message came from. */
export interface Caller {
  /** `shell`: a page of our own in the shell window. `app`: an app's page. `other`: any other view. */
  kind: 'shell' | 'app' | 'other';
  /** The app that owns the frame's view; never taken from the message itself. */
  appId?: string;
  frameId: string;
  /** Its page is offline: see `main/app-content/offline-page.ts`. */
  isOffline?: boolean;
  /** Its page is only loaded to see whether it starts. No server may learn of that, nor what it holds. */
  isTestLoad?: boolean;
  /** Sends to this frame only; false when it is gone. */
  send(channel: string, payload: unknown): boolean;
  isAlive(): boolean;
  /** Calls the listener once when the frame goes away. Returns an unsubscribe function. */
  onGone(listener: () => void): () => void;
}

export type CallerKind = Caller['kind'];

/** The pages of trial copies reach nothing else: it would act on the app that the user has. */
const trialCopyChannels = [
  'kivo:invoke',
  'kivo:message',
  'log:page-error',
  'app-view:reload-calling-app',
  'mcp:apps:list',
  'mcp:apps:get_tools',
  'mcp:apps:get',
];

type Handler = (caller: Caller, ...args: never[]) => unknown;
type Reply<C extends keyof Calls> = Calls[C] extends (...args: never[]) => infer R ? R : never;
type Arguments<C extends keyof Calls> = Calls[C] extends (...args: infer A) => unknown ? A : never;
/** One type for each channel, so that the literals of a handler's reply keep their types. */
type HandlerOf = {
  [C in keyof Calls]: (...args: Arguments<C>) => Reply<C> | Promise<Awaited<Reply<C>>>;
};
type SendArguments<C extends keyof Sends> = Sends[C] extends (...args: infer A) => unknown
  ? A
  : never;
/** The channels whose reply type includes `Failure`. */
type CanFail = {
  [C in keyof Calls]: Failure extends Awaited<Reply<C>> ? C : never;
}[keyof Calls];

type Channel = keyof Calls | keyof Sends;
type FamilyOf<C> = C extends `${infer Family}:${string}` ? Family : never;

interface Entry {
  handler: Handler;
  from: readonly CallerKind[];
  failsAsValue: boolean;
}

const calls = new Map<string, Entry>();
const sends = new Map<string, Entry>();
const lazyRegistrations = new Map<string, Lazy<true>>();
const shellOnly: readonly CallerKind[] = ['shell'];

/** Answers a channel. A throw becomes `{ ok: false, error }`, so handlers need no `try`. */
export function handle<C extends CanFail>(channel: C, handler: HandlerOf[C]): void {
  register(calls, channel, withoutCaller(handler), shellOnly, true);
}

/** Handles a channel whose reply has no error variant: a throw rejects the page's request. */
export function handleOrReject<C extends keyof Calls>(channel: C, handler: HandlerOf[C]): void {
  register(calls, channel, withoutCaller(handler), shellOnly, false);
}

/** For handlers that must know the sender, or that serve other pages than the shell's. */
export function handleFrom<C extends keyof Calls>(
  channel: C,
  from: readonly CallerKind[],
  handler: (caller: Caller, ...args: Arguments<C>) => Reply<C> | Promise<Awaited<Reply<C>>>,
): void {
  register(calls, channel, handler as unknown as Handler, from, false);
}

/** Handles the one-way messages of a channel. */
export function receive<C extends keyof Sends>(
  channel: C,
  handler: (caller: Caller, ...args: SendArguments<C>) => void,
  from: readonly CallerKind[] = shellOnly,
): void {
  register(sends, channel, handler as unknown as Handler, from, false);
}

/**
 * Defers a subsystem's handlers until the first message for them. `names` are families (the part of
 * a channel before the colon) or whole channels; `registerHandlers` imports the code and registers.
 */
export function registerOnFirstUse(
  names: readonly (FamilyOf<Channel> | Channel)[],
  registerHandlers: () => Promise<void>,
): void {
  const registration = lazy(() => registerHandlers().then(() => true as const));
  for (const name of names) {
    if (lazyRegistrations.has(name))
      throw new Error(`DUPLICATE_HANDLER: '${name}' is already taken`);
    lazyRegistrations.set(name, registration);
  }
}

let hold: PromiseWithResolvers<void> | undefined;

/** Makes all calls and messages of pages wait, in their order, until `releaseMessages`. */
export function holdMessages(): void {
  hold ??= Promise.withResolvers();
}

export function releaseMessages(): void {
  hold?.resolve();
  hold = undefined;
}

export async function dispatchCall(
  caller: Caller,
  channel: string,
  args: readonly unknown[],
): Promise<unknown> {
  if (hold) await hold.promise;
  const loading = loadHandlers(channel);
  if (loading) await loading;
  const entry = calls.get(channel);
  if (!entry) throw new Error(`NO_HANDLER: no handler registered for '${channel}'`);
  if (!entry.from.includes(caller.kind)) throw new Error(`FORBIDDEN_SENDER: '${channel}'`);
  if (isHeldBack(caller, channel)) throw new Error(HELD_BACK);
  try {
    return await entry.handler(caller, ...(args as never[]));
  } catch (error) {
    if (!entry.failsAsValue) throw error;
    return { ok: false, error: messageOf(error) };
  }
}

export function dispatchSend(caller: Caller, channel: string, args: readonly unknown[]): void {
  if (hold) {
    void hold.promise.then(() => dispatchSend(caller, channel, args));
    return;
  }
  const loading = loadHandlers(channel);
  if (!loading) deliver(caller, channel, args);
  loading?.then(
    () => deliver(caller, channel, args),
    (error) => console.warn(`[ipc] the handler of '${channel}' did not load:`, error),
  );
}

/** Undefined when there is nothing to wait for. Messages that wait keep their order. */
function loadHandlers(channel: string): Promise<unknown> | undefined {
  const [family = ''] = channel.split(':');
  const registration = lazyRegistrations.get(channel) ?? lazyRegistrations.get(family);
  return registration?.current ? undefined : registration?.load();
}

function deliver(caller: Caller, channel: string, args: readonly unknown[]): void {
  const entry = sends.get(channel);
  if (isHeldBack(caller, channel)) return;
  if (!entry?.from.includes(caller.kind)) {
    console.warn(`[ipc] dropped message on '${channel}' from ${caller.kind}`);
    return;
  }
  try {
    entry.handler(caller, ...(args as never[]));
  } catch (error) {
    console.warn(`[ipc] '${channel}' failed:`, error);
  }
}

const isHeldBack = ({ appId }: Caller, channel: string) =>
  isTrialCopyId(appId) && !trialCopyChannels.includes(channel);

function withoutCaller(handler: (...args: never[]) => unknown): Handler {
  return (_caller, ...args) => handler(...args);
}

function register(
  table: Map<string, Entry>,
  channel: string,
  handler: Handler,
  from: readonly CallerKind[],
  failsAsValue: boolean,
): void {
  if (table.has(channel)) throw new Error(`DUPLICATE_HANDLER: '${channel}' is already answered`);
  table.set(channel, { handler, from, failsAsValue });
}
