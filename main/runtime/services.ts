// The program's one scheduler and admission. Each opens its database on first use, so that nothing
// is ever registered or decided without it.
import { join } from 'node:path';
import { openOrReplace } from '../core/damaged-database.ts';
import { getUserDataDir } from '../core/paths.ts';
import { HardwareMetricsProvider } from './hardware-metrics-provider.ts';
import { InferenceGateway } from './inference-gateway.ts';
import { RecursionFuse } from './recursion-fuse.ts';
import { RuntimeJobScheduler } from './runtime-job-scheduler.ts';
import { RuntimeJobStore } from './runtime-job-store.ts';
import { RuntimeRecordStore } from './runtime-record-store.ts';
import { RuntimeRecords } from './runtime-records.ts';
import { RuntimeWakeManager } from './runtime-wake-manager.ts';
import { deliverWake } from './wake-delivery.ts';

let jobs: { scheduler: RuntimeJobScheduler; store: RuntimeJobStore } | undefined;
let admission: ReturnType<typeof openAdmission> | undefined;

export function getRuntimeJobScheduler(): RuntimeJobScheduler {
  jobs ??= openOrReplace(join(getUserDataDir(), 'runtime', 'runtime-jobs.sqlite'), openJobs);
  return jobs.scheduler;
}

export function closeRuntimeJobScheduler(): void {
  jobs?.store.close();
  jobs = undefined;
}

export const getAdmission = () => (admission ??= openAdmission());
export const getWakeManager = () => getAdmission().wakes;

function openJobs() {
  const store = new RuntimeJobStore(getUserDataDir());
  const scheduler = new RuntimeJobScheduler();
  try {
    scheduler.attachStore(store);
  } catch (error) {
    store.close();
    throw error;
  }
  return { scheduler, store };
}

function openAdmission() {
  const root = getUserDataDir();
  const store = openOrReplace(
    join(root, 'runtime', 'runtime-records.sqlite'),
    () => new RuntimeRecordStore(root),
  );
  const records = new RuntimeRecords(store);
  const fuse = new RecursionFuse(records);
  const hardware = new HardwareMetricsProvider();
  return {
    fuse,
    gateway: new InferenceGateway(records, fuse),
    wakes: new RuntimeWakeManager({ deliver: deliverWake, records, fuse, hardware }),
  };
}
