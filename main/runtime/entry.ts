import { lazy } from '../core/lazy.ts';

const services = lazy(() => import('./services.ts'));

/** For the deletion of an app. */
export async function unregisterAppJobs(appId: string): Promise<void> {
  (await services.load()).getRuntimeJobScheduler().replaceAppJobs(appId, []);
}
