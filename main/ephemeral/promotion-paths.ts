import { join } from 'node:path';
import { getAppContainerDir } from '../app-home/app-paths.ts';

export const JOURNAL = 'promotion.json';

/** Inside the container: in the apps root, an app named "Next" would look like a leftover copy. */
export function getPromotionPaths(appId: string) {
  const container = getAppContainerDir(appId);
  const target = join(container, 'main');
  const [next, prev, lock] = [`${target}.next`, `${target}.prev`, `${target}.promoting.lock`];
  return { container, target, next, prev, lock };
}

export type PromotionPaths = ReturnType<typeof getPromotionPaths>;
