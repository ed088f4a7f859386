// The services that a process may have only once: all writers of an app's events share one sequence.
import { createFileBroker, type DesktopFileBroker } from '../file-broker/file-broker.ts';
import { AppHealthMonitor } from '../logs/app-health.ts';
import { createLogFacade, type LogFacade } from '../logs/log-facade.ts';
import { AppSeqAllocator } from '../logs/sequence.ts';

let allocator: AppSeqAllocator | undefined;
let broker: DesktopFileBroker | undefined;
let health: AppHealthMonitor | undefined;
let log: LogFacade | undefined;

export function getSeqAllocator(): AppSeqAllocator {
  allocator ??= new AppSeqAllocator();
  return allocator;
}

export function getFileBroker(): DesktopFileBroker {
  broker ??= createFileBroker(getSeqAllocator());
  return broker;
}

export function getAppHealthMonitor(): AppHealthMonitor {
  health ??= new AppHealthMonitor();
  return health;
}

export function getLogFacade(): LogFacade {
  log ??= createLogFacade(getSeqAllocator(), getAppHealthMonitor());
  return log;
}
