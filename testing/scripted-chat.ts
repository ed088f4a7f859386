// Opens a chat in the real window, with a scripted model behind it.
import type { Page } from 'playwright-core';
import { type OpenDesktop, openDesktop } from './desktop-driver.ts';
import type { ModelServer } from './model-server.ts';

/** The model route comes from the environment. Pass `home` to reuse an earlier desktop's data. */
export function openScriptedChat(
  model: ModelServer,
  home?: string,
  env: Record<string, string> = {},
): Promise<OpenDesktop> {
  return openDesktop({
    ...(home !== undefined && { home }),
    env: {
      KIVOSTRELL_MODEL_PROVIDER: 'custom',
      KIVOSTRELL_MODEL_PROTOCOL: 'anthropic',
      KIVOSTRELL_MODEL_ID: 'claude-scripted',
      KIVOSTRELL_MODEL_API_KEY: 'test-key',
      KIVOSTRELL_MODEL_BASE_URL: model.url,
      ...env,
    },
  });
}

/** Sends a message and waits until it shows. Retries, because sends are debounced. */
export async function say(shell: Page, text: string): Promise<void> {
  const input = shell.getByRole('textbox', { name: 'Ask for an app' });
  await input.click();
  // A window that has just opened may not have focused the page yet.
  while ((await input.inputValue()) !== text) await input.fill(text);
  const message = shell.getByRole('log').getByText(text);
  const isShown = () =>
    message.waitFor({ timeout: 500 }).then(
      () => true,
      () => false,
    );
  for (let attempt = 0; attempt < 20; attempt++) {
    await shell.keyboard.press('Enter');
    if (await isShown()) return;
  }
  await message.waitFor();
}
