// Talks to the agent in the real window, with a scripted model behind it.
import type { Page } from 'playwright-core';
import { type OpenDesktop, openDesktop } from './desktop-driver.ts';
import type { ModelServer } from './model-server.ts';

/** The route comes from the environment, so nothing needs to be set up. `home` is an earlier one's. */
export async function openTalk(model: ModelServer, home?: string): Promise<OpenDesktop> {
  const desktop = await openDesktop({
    ...(home !== undefined && { home }),
    env: {
      KIVOSTRELL_MODEL_PROVIDER: 'custom',
      KIVOSTRELL_MODEL_PROTOCOL: 'anthropic',
      KIVOSTRELL_MODEL_ID: 'claude-scripted',
      KIVOSTRELL_MODEL_API_KEY: 'test-key',
      KIVOSTRELL_MODEL_BASE_URL: model.url,
    },
  });
  desktop.shell.setDefaultTimeout(10_000);
  return desktop;
}

/** Waits until the message is in the chat: one that follows another too closely goes out later. */
export async function say(shell: Page, text: string): Promise<void> {
  const input = shell.getByRole('textbox', { name: 'Ask for an app' });
  await input.click();
  // A window that has just opened has not always passed the focus on by now.
  while ((await input.inputValue()) !== text) await input.fill(text);
  await shell.keyboard.press('Enter');
  await shell.getByRole('log').getByText(text).waitFor();
}
