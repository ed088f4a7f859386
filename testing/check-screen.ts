import { join } from 'node:path';
import { expect } from 'vitest';
import { findAccessibilityViolations } from './accessibility.ts';
import type { OpenDesktop } from './desktop-driver.ts';

/** Checks the shell's accessibility. `KIVOSTRELL_SCREENSHOTS=<folder>` also saves a screenshot. */
export async function checkScreen(desktop: OpenDesktop, name: string): Promise<void> {
  const violations = () => findAccessibilityViolations(desktop.shell);
  await expect.poll(violations, { message: name }).toEqual([]);
  const folder = process.env.KIVOSTRELL_SCREENSHOTS;
  if (folder) await desktop.screenshot(join(folder, `${name}.png`));
}
