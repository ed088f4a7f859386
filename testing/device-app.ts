// Drives device actions from an app's page, and answers their prompts.
import type { Page } from 'playwright-core';
import type { OpenDesktop } from './desktop-driver.ts';

// biome-ignore lint/suspicious/noExplicitAny: apps use the page globals untyped
export type Untyped = any;

const buttons = { once: 0, session: 1, always: 2, deny: 3 };

export async function answerPrompts(desktop: OpenDesktop, ...answers: (keyof typeof buttons)[]) {
  for (const one of answers) await desktop.answer('message-box', { button: buttons[one] });
}

/** Returns the reply's data, or else its error code. */
export async function act(page: Page, action: string, payload: object = {}): Promise<Untyped> {
  const reply = await page.evaluate(
    ([name, given]) => (window as Untyped).kivostrell.invoke(name, given),
    [action, payload],
  );
  return reply.ok ? reply.data : (reply.code ?? reply.__error ?? reply);
}

/** Records the page's events in `window.seen`. */
export const RECORDING_PAGE = `<h1>Devices</h1><script>
  window.seen = [];
  addEventListener('kivostrell:event', ({ detail }) => seen.push(detail));
</script>`;

export const eventsOf = (page: Page, name: string): Promise<Untyped[]> =>
  page.evaluate(`seen.filter(({ event }) => event === '${name}').map(({ data }) => data)`);
