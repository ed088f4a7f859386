import { type Caller, dispatchCall } from '../main/ipc/registry.ts';

/** A frame of the shell page, as the main process sees it. */
export const shellFrame = (frameId = 'top'): Caller => ({
  kind: 'shell',
  frameId,
  send: () => true,
  isAlive: () => true,
  onGone: () => () => {},
});

/** Calls a channel as the shell page does, without any window. */
export const callAsShell = (channel: string, ...args: unknown[]) =>
  dispatchCall(shellFrame(), channel, args);
