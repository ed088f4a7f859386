import { expect } from 'vitest';
import type { OpenDesktop } from './desktop-driver.ts';

/**
 * Clicks a button of the window's own message box until the box has closed. Before the window has
 * drawn the box, a click can still go to the view below it.
 */
export async function answerMessageBox({ frame }: OpenDesktop, name: string): Promise<void> {
  const button = await frame.getByRole('button', { name, exact: true }).elementHandle();
  const clickAndCheck = async () => {
    // Fails if the box has closed since the last check.
    await button.click().catch(() => {});
    return button.isVisible();
  };
  await expect.poll(clickAndCheck, { message: `the box stays after "${name}"` }).toBe(false);
}
