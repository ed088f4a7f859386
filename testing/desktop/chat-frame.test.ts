import { afterAll, expect, test } from 'vitest';
import { findAccessibilityViolations } from '../accessibility.ts';
import { checkScreen } from '../check-screen.ts';
import { type OpenDesktop, waitFor } from '../desktop-driver.ts';
import { type ModelServer, type ModelTurn, startModelServer } from '../model-server.ts';
import { reloadShell } from '../reload-shell.ts';
import { openScriptedChat } from '../scripted-chat.ts';
import { installApp } from '../tool-servers.ts';

let model: ModelServer;
let desktop: OpenDesktop;
afterAll(async () => {
  await desktop?.close();
  await model?.close();
});

test('the framed chat keeps its run while hidden, and acts with the shell as one', async () => {
  const slowTurn = Promise.withResolvers<ModelTurn>();
  const turns: (ModelTurn | Promise<ModelTurn>)[] = [slowTurn.promise];
  model = await startModelServer({ turns: () => turns.shift() ?? { text: 'Second answer' } });
  desktop = await openScriptedChat(model, undefined, {
    KIVOSTRELL_FLAGS: 'MAIN_CHAT_IFRAME=1,RUNTIME_MONITOR=1',
  });
  const { shell } = desktop;
  const chat = shell.frameLocator('iframe[title="KivoStrell Chat"]');
  const input = chat.locator('textarea');
  const log = chat.getByRole('log');
  const click = (name: string) => shell.getByRole('button', { name, exact: true }).click();
  const stored = () => shell.evaluate(`localStorage['kivostrell-chat-messages']`);
  const send = async (text: string) => {
    await input.click();
    await input.fill(text);
    // Sends are debounced.
    await expect.poll(() => input.press('Enter').then(() => input.inputValue())).toBe('');
  };
  const backToChat = () => shell.getByRole('main').getByRole('button', { name: 'Close' }).click();

  await send('First question');
  await expect.poll(() => model.requests.length).toBeGreaterThan(0);
  await click('Settings');
  slowTurn.resolve({ text: 'Late answer' });
  await expect.poll(stored).toContain('Late answer');
  await click('Light');
  await backToChat();
  await log.getByText('Late answer').waitFor();
  const frame = await waitFor(desktop.program, () => shell.mainFrame().childFrames()[0]);
  const scheme = 'getComputedStyle(document.documentElement).colorScheme';
  await expect.poll(() => frame.evaluate(scheme)).toBe('light');
  // Loads axe into the frame, so that the check of the shell covers it.
  await findAccessibilityViolations(frame);
  await checkScreen(desktop, 'chat-frame');

  // The frame opens the shell's pages, and follows its language and its apps.
  await chat.getByRole('button', { name: /^Switch the model/ }).click();
  await chat.getByRole('button', { name: 'Model settings' }).click();
  await shell.getByRole('tab', { name: 'API Connection' }).waitFor();
  await click('Settings');
  await click('中文');
  await expect.poll(() => input.getAttribute('placeholder')).toContain('想做什么应用');
  await click('English');
  await backToChat();
  const agent = { enabled: true, system_prompt: 'Help.', mention_aliases: ['helper'] };
  await installApp(desktop, {
    manifest: { id: 'app.local.helper', name: 'Helper', agent },
    files: {},
  });
  await input.fill('@');
  await chat.getByRole('option', { name: /Helper/ }).waitFor();
  await input.fill('');

  // Repairs start in the frame, and their commands are approved there.
  turns.push({ tools: [{ name: 'exec', input: { command: 'expr', args: ['1'] } }] });
  const error = { kind: 'js_error', message: 'ReferenceError: helper is not defined' };
  const record = `desktopAPI.logRuntimeError('app.local.helper', ${JSON.stringify(error)})`;
  await shell.evaluate(`${record}.then(desktopAPI.logFlushErrors)`);
  await chat.getByText('KivoAgent wants to run a command').last().waitFor();
  await chat.getByText('Deny', { exact: true }).click();
  await chat.getByRole('button', { name: /^Submit/ }).click();

  // Another layout has another frame, which takes the chat over without repeating it.
  await click('Settings');
  await click('Flat');
  await backToChat();
  await send('Second question');
  await log.getByText('Second answer').waitFor();
  expect(await log.getByText('Late answer').count()).toBe(1);

  // The sidebar's sessions are the frame's.
  await shell.getByRole('button', { name: /^New (chat|session|conversation)/i }).click();
  await log.getByText('Late answer').waitFor({ state: 'detached' });
  await shell.locator('[data-session]').filter({ hasText: 'First question' }).click();
  await log.getByText('Second answer').waitFor();
  await reloadShell(shell);
  await log.getByText('Second answer').waitFor();
  expect(await log.getByText('Late answer').count()).toBe(1);

  await send('/kivoapp a unit converter');
  await shell
    .getByRole('navigation')
    .getByText(/unit converter/i)
    .first()
    .waitFor();
});
