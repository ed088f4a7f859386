// Process-wide log services. All writers of an app's events must share one sequence allocator.
import { AppHealthMonitor } from './app-health.ts';
import { createLogFacade, type LogFacade } from './log-facade.ts';
import { AppSeqAllocator } from './sequence.ts';

let allocator: AppSeqAllocator | undefined;
let health: AppHealthMonitor | undefined;
let log: LogFacade | undefined;

export const getSeqAllocator = () => (allocator ??= new AppSeqAllocator());
export const getAppHealthMonitor = () => (health ??= new AppHealthMonitor());
export const getLogFacade = () =>
  (log ??= createLogFacade(getSeqAllocator(), getAppHealthMonitor()));
