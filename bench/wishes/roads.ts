// The two ways from a request to an app, as the user and the model see them.
import { type OpenDesktop, waitFor } from '../../testing/desktop-driver.ts';
import type { ToolCall } from '../../testing/model-protocols/turn.ts';
import { say } from '../../testing/scripted-chat.ts';

export interface Road {
  key: string;
  /** The new app's id, from the model's first prompt or from `name`, which is unique. */
  chooseAppId(prompt: string, name: string): string;
  write(appId: string, path: string, content: string): ToolCall;
  claimSuccess(appId: string): string;
  /** Resolves when the desktop says that the app is done, and rejects if it gives up. */
  ask(desktop: OpenDesktop, request: string): Promise<void>;
}

/** Only a click on the window itself takes the keyboard's focus from the last app's view. */
async function enter({ shell, frame }: OpenDesktop, name: string, text: string): Promise<void> {
  const field = shell.getByRole('textbox', { name });
  await field.click();
  const { x = 0, y = 0, height = 0 } = (await field.boundingBox()) ?? {};
  const titleHeight = await frame.evaluate(
    (shellHeight) => innerHeight - shellHeight,
    await shell.evaluate(() => innerHeight),
  );
  for (let attempt = 0; attempt < 20; attempt++) {
    await frame.mouse.click(x + 20, y + titleHeight + height / 2);
    await field.fill(text);
    if ((await field.inputValue()) === text) return;
  }
  throw new Error(`"${name}" takes no keys`);
}

const builder: Road = {
  key: 'builder',
  chooseAppId: (prompt) => /The app id is ([\w.-]+)\. /.exec(prompt)?.[1] ?? '',
  write: (_appId, file_path, content) => ({ name: 'Write', input: { file_path, content } }),
  claimSuccess: () => 'Your app is ready.',
  async ask(desktop, request) {
    const { shell, log, program } = desktop;
    const listEnds = () => [
      ...log('sdk-iframe.log').matchAll(/DONE runId=.* isError=(\w+) result=(.*)/g),
    ];
    const earlier = listEnds().length;
    await shell.getByRole('button', { name: 'Create App', exact: true }).click();
    await enter(desktop, 'Describe your app', request);
    await shell.keyboard.press('Enter');
    const chat = shell.locator('iframe[title="App builder chat"]:visible').contentFrame();
    await chat.getByRole('button', { name: /Create it/ }).click();
    const [, isError, result] = await waitFor(
      program,
      () => listEnds()[earlier],
      'the end of the run',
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
  async ask(desktop, request) {
    const { shell } = desktop;
    await shell.getByRole('button', { name: 'KivoAgent Chat' }).click();
    const rejections = shell.getByRole('log').getByText('does not work yet');
    const nextRejection = rejections.nth(await rejections.count());
    await enter(desktop, 'Ask for an app', request);
    await say(shell, request);
    const opened = shell.locator('[data-app][aria-current]');
    await opened.or(nextRejection).first().waitFor();
    if ((await opened.count()) === 0) throw new Error(await nextRejection.innerText());
  },
};

export const roads = [builder, mainChat];
