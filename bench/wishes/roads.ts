// The two ways from a request to an app, as the user and the model see them.
import { type OpenDesktop, waitFor } from '../../testing/desktop-driver.ts';
import type { ToolCall } from '../../testing/model-protocols/turn.ts';
import { say } from '../../testing/scripted-chat.ts';

/** With a repair, and on a busy machine. */
const RUN_TIMEOUT_MS = 180_000;

export interface Road {
  key: string;
  /** The new app's id, from the model's first prompt or from `name`, which is unique. */
  chooseAppId(prompt: string, name: string): string;
  write(appId: string, path: string, content: string): ToolCall;
  claimSuccess(appId: string): string;
  /** Resolves when the desktop says that the app is done, and rejects if it gives up. */
  ask(desktop: OpenDesktop, request: string): Promise<void>;
}

const builder: Road = {
  key: 'builder',
  chooseAppId: (prompt) => /The app id is ([\w.-]+)\. /.exec(prompt)?.[1] ?? '',
  write: (_appId, file_path, content) => ({ name: 'Write', input: { file_path, content } }),
  claimSuccess: () => 'Your app is ready.',
  async ask({ shell, log, program }, request) {
    const findEnd = () => /DONE runId=.* isError=(\w+) result=(.*)/.exec(log('sdk-iframe.log'));
    await shell.getByRole('button', { name: 'Create App', exact: true }).click();
    await shell.getByRole('textbox', { name: 'Describe your app' }).fill(request);
    await shell.keyboard.press('Enter');
    const chat = shell.locator('iframe[title="App builder chat"]:visible').contentFrame();
    await chat.getByRole('button', { name: /Create it/ }).click();
    const [, isError, result] = await waitFor(
      program,
      () => findEnd() ?? undefined,
      'the end of the run',
      RUN_TIMEOUT_MS,
    );
    if (isError === 'true') throw new Error(result);
    await shell.getByRole('tab', { name: 'Branch', selected: true }).waitFor();
  },
};

const mainChat: Road = {
  key: 'chat',
  chooseAppId: (_prompt, name) => `app.local.app-${name}`,
  write: (appId, path, content) => ({
    name: 'write_file',
    input: { path: `apps/${appId}/${path}`, content },
  }),
  claimSuccess: (appId) =>
    `Your app is ready.\n<!--KIVO_APP_READY:${JSON.stringify({ appId, op: 'create' })}-->`,
  async ask({ shell }, request) {
    const rejection = shell.getByRole('log').getByText('does not work yet');
    await say(shell, request);
    const opened = shell.locator('[data-app][aria-current]');
    await opened.or(rejection).first().waitFor();
    if ((await opened.count()) === 0) throw new Error(await rejection.innerText());
  },
};

export const roads = [builder, mainChat];
