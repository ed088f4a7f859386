// Opens a chat in the real window, with a scripted model behind it.
import type { Page } from 'playwright-core';
import { type OpenDesktop, openDesktop } from './desktop-driver.ts';
import type { ModelServer } from './model-server.ts';
import { submitText } from './typing.ts';

/** The environment that makes a scripted model the desktop's model route. */
export const routeTo = ({ url }: ModelServer, apiKey = 'test-key'): Record<string, string> => ({
  KIVOSTRELL_MODEL_PROVIDER: 'custom',
  KIVOSTRELL_MODEL_PROTOCOL: 'anthropic',
  KIVOSTRELL_MODEL_ID: 'claude-scripted',
  KIVOSTRELL_MODEL_API_KEY: apiKey,
  KIVOSTRELL_MODEL_BASE_URL: url,
});

/** Pass `home` to reuse an earlier desktop's data. */
export function openScriptedChat(
  model: ModelServer,
  home?: string,
  env: Record<string, string> = {},
): Promise<OpenDesktop> {
  return openDesktop({
    ...(home !== undefined && { home }),
    env: { ...routeTo(model), ...env },
  });
}

/** Sends a message and waits until it shows. */
export async function say(shell: Page, text: string): Promise<void> {
  await submitText(shell.getByRole('textbox', { name: 'Ask for an app' }), text);
  await shell.getByRole('log').getByText(text).last().waitFor();
}
