// Apart from the manager itself, so that looking it up doesn't load its code.
import type { KivoAppViewManager } from './manager.ts';

let manager: KivoAppViewManager | undefined;

/** Look it up at each use: there is none before the shell window, and a new one with each window. */
export const getAppViewManager = () => manager;

export function setAppViewManager(current: KivoAppViewManager): void {
  manager = current;
}
