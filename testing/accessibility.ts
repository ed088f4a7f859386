import { createRequire } from 'node:module';
import type { Frame, Page } from 'playwright-core';

/** Runs axe-core on the page and returns one line for each offending element. */
export async function findAccessibilityViolations(page: Page | Frame): Promise<string[]> {
  const path = createRequire(import.meta.url).resolve('axe-core/axe.min.js');
  if (!(await page.evaluate(() => 'axe' in globalThis))) await page.addScriptTag({ path });
  return page.evaluate(async () => {
    // Text that is still being faded in has too little contrast.
    const passing = document
      .getAnimations()
      .filter((one) => Number.isFinite(one.effect?.getComputedTiming().endTime));
    await Promise.allSettled(passing.map(({ finished }) => finished));
    const { axe } = globalThis as unknown as { axe: typeof import('axe-core') };
    const { violations } = await axe.run();
    return violations.flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html}`));
  });
}
