import type { Page } from '@kivostrell/desktop-runtime/interface';
import { acquireDebugger } from './attachment.ts';

/**
 * Without it, a page that doesn't get the keyboard fires no focus, blur or change events. It ends with
 * the page's last use of the debugger; the returned function ends this one.
 */
export async function emulateFocus(page: Page): Promise<() => void> {
  const release = await acquireDebugger(page);
  await page.debugger.send('Emulation.setFocusEmulationEnabled', { enabled: true });
  return release;
}
