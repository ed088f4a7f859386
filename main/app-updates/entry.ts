import type { UpdateSource } from '../../contracts/install/update-state.ts';
import { getUserDataDir } from '../core/paths.ts';
import {
  deleteAppUpdateState,
  loadStore,
  readAppUpdateState,
  recordInstall,
} from './update-store.ts';

/** This profile's update subscriptions, for main/wiring.ts. */
export const subscriptions = {
  list: () => loadStore(getUserDataDir()).apps,
  read: (appId: string) => readAppUpdateState(getUserDataDir(), appId),
  recordInstall: (appId: string, version: string, source: UpdateSource) =>
    recordInstall(getUserDataDir(), appId, version, source),
  remove: (appId: string) => deleteAppUpdateState(getUserDataDir(), appId),
};
