import { getUserDataDir } from '../core/paths.ts';
import { RuntimeJobScheduler } from './runtime-job-scheduler.ts';
import { RuntimeJobStore } from './runtime-job-store.ts';

let current: { scheduler: RuntimeJobScheduler; store: RuntimeJobStore } | undefined;

/** Opens the job store on first use, so that every registered job survives a restart. */
export function getRuntimeJobScheduler(): RuntimeJobScheduler {
  if (!current) {
    const store = new RuntimeJobStore(getUserDataDir());
    const scheduler = new RuntimeJobScheduler();
    scheduler.attachStore(store);
    current = { scheduler, store };
  }
  return current.scheduler;
}

export function closeRuntimeJobScheduler(): void {
  current?.store.close();
  current = undefined;
}
