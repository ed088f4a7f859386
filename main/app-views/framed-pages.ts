// The pages that the shell shows in an inline frame instead of a view. Tool calls, wakes and events go
// to them: a second page would overwrite the data that the user has before them.
import type { Caller } from '../ipc/registry.ts';
import type { KeptState } from './loading/kept-state.ts';
import { PAGE_TIMEOUT_MS, withTimeout } from './timeouts.ts';

export interface FramedPage extends Caller {
  appId: string;
  /** Another page has changed the app's data. This one loads again once neither is at work. */
  expire(): void;
  /** What the user has typed into it. */
  readState(): Promise<KeptState | undefined>;
}

interface OpenFrame {
  /** The shell page that the frame is in. */
  shell: Caller;
  /** It takes the place of one that was lost with the shell's page. */
  wasLost: boolean;
  page?: FramedPage | undefined;
  /** Settles once the page has loaded, or with undefined when the frame is closed. */
  ready: PromiseWithResolvers<FramedPage | undefined>;
}

const frames = new Map<string, OpenFrame>();
/** Also of frames that are closing. */
const livePages = new Map<string, FramedPage>();

/** A shell that was reloaded has lost its frames. */
function findFrame(appId: string): OpenFrame | undefined {
  const frame = frames.get(appId);
  return frame?.shell.isAlive() ? frame : undefined;
}

/** Also while it loads its next page. */
export const hasFrame = (appId: string): boolean => findFrame(appId) !== undefined;

export const findFramedPage = (appId: string): FramedPage | undefined => findFrame(appId)?.page;

export const listFramedPages = (): FramedPage[] =>
  [...frames.keys()].flatMap((appId) => findFramedPage(appId) ?? []);

/** The same, once the page takes calls. Undefined if the app has no frame, or one that doesn't load. */
export async function findReadyFramedPage(appId: string): Promise<FramedPage | undefined> {
  const loading = findFrame(appId)?.ready.promise;
  return loading && withTimeout(loading, PAGE_TIMEOUT_MS, 'frame').catch(() => undefined);
}

/** Call it before the frame loads its first page. */
export function openFrame(shell: Caller, appId: string): void {
  if (findFrame(appId)) return;
  frames.set(appId, { shell, wasLost: frames.has(appId), ready: Promise.withResolvers() });
}

export const wasFrameLost = (appId: string): boolean => frames.get(appId)?.wasLost ?? false;

export function closeFrame(appId: string): void {
  frames.get(appId)?.ready.resolve(undefined);
  frames.delete(appId);
}

export function addFramedPage(page: FramedPage): void {
  livePages.set(page.appId, page);
  page.onGone(() => livePages.get(page.appId) === page && livePages.delete(page.appId));
  const frame = findFrame(page.appId);
  if (!frame) return;
  frame.page = page;
  page.onGone(() => {
    if (frame.page !== page) return;
    frame.page = undefined;
    const next: OpenFrame['ready'] = Promise.withResolvers();
    // Whoever still waits for this page gets the next one.
    frame.ready.resolve(next.promise);
    frame.ready = next;
  });
}

export function noteFramedPageReady(page: FramedPage): void {
  const frame = findFrame(page.appId);
  if (frame?.page !== page) return;
  frame.wasLost = false;
  frame.ready.resolve(page);
}

/** For the view that takes the place of the app's frame. */
export const readFramedState = async (appId: string) => livePages.get(appId)?.readState();

/** Call it when a page has changed its app's stored data. */
export function noteDataChange({ appId = '', frameId }: Caller): void {
  const page = findFramedPage(appId);
  if (page && page.frameId !== frameId) page.expire();
}

/** Loads the app's framed page again. What the user has typed stays. */
export const reloadFramedPage = (appId: string): void =>
  void findFramedPage(appId)?.send('kivo:reload', null);
