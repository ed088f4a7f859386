import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { findAccessibilityViolations } from '../accessibility.ts';
import { type OpenDesktop, openDesktop } from '../desktop-driver.ts';
import { type ModelServer, startModelServer } from '../model-server.ts';
import { say } from '../scripted-chat.ts';
import { CAPTCHA_ANSWER, SMS_CODE, startAccountService } from '../services/account.ts';

let model: ModelServer;
let account: Awaited<ReturnType<typeof startAccountService>>;
let desktop: OpenDesktop;

beforeAll(async () => {
  model = await startModelServer({
    turns: ({ protocol, body }) => ({ text: `${body.model} over ${protocol}` }),
  });
  account = await startAccountService(model);
  desktop = await openDesktop({ env: { KIVOSTRELL_OFFICIAL_API: account.url } });
});
afterAll(async () => {
  await desktop?.close();
  await account?.close();
  await model?.close();
});

const button = (name: string | RegExp) => desktop.shell.getByRole('button', { name, exact: true });
const see = (text: string) => desktop.shell.getByText(text).first().waitFor();
const secret = async (key: string) =>
  ((await desktop.call('safeDecryptLoad', 'kivoagent', key)) as { value?: string }).value ?? '';
const storedUrl = () => desktop.shell.evaluate("localStorage['kivoagent-base-url']");

async function checkScreen(name: string): Promise<void> {
  await expect.poll(() => findAccessibilityViolations(desktop.shell)).toEqual([]);
  const folder = process.env.KIVOSTRELL_SCREENSHOTS;
  if (folder) await desktop.screenshot(join(folder, `${name}.png`));
}

async function enter(label: string, text: string): Promise<void> {
  const field = desktop.shell.getByLabel(label, { exact: true });
  await field.fill(text);
  await field.press('Enter');
}

async function openModelSettings(): Promise<void> {
  await button('Settings').click();
  await button(/^Model Settings/i).click();
}

async function logIn(): Promise<void> {
  await button('Log in with phone number').click();
  await desktop.shell.getByLabel('Phone number', { exact: true }).fill('13800000000');
  await enter('Characters in the image', CAPTCHA_ANSWER);
  await enter('Code', SMS_CODE);
}

async function logOut(deviceText: string): Promise<void> {
  const row = desktop.shell.getByRole('listitem').filter({ hasText: deviceText });
  await row.getByRole('button', { name: 'Log out' }).click();
  await see('Log this device out?');
  await row.getByRole('button', { name: 'Log out' }).click();
  await row.waitFor({ state: 'detached' });
}

test('a phone login leads to a chat over the official route, in both protocols', async () => {
  const { shell } = desktop;
  account.bind('other', 'Old laptop');
  await openModelSettings();
  await button('Log in with phone number').click();
  await enter('Characters in the image', 'wrong');
  await see('Please enter a valid phone number');
  await enter('Phone number', ' 13800000000 ');
  await see('Captcha incorrect, please retry');
  await expect.poll(() => shell.getByLabel('Characters in the image').inputValue()).toBe('');
  await checkScreen('login');
  await enter('Characters in the image', CAPTCHA_ANSWER);
  await enter('Code', '000000');
  await see('That code is not correct');
  expect(await button(/^Resend in/).isDisabled()).toBe(true);
  await checkScreen('code');
  await enter('Code', SMS_CODE);
  await see('4.48M of 10M tokens used');
  await checkScreen('account');
  await button('Save & Start').click();
  await say(shell, 'Who answers?');
  await see('deepseek-v4-flash over anthropic');

  await button('Settings').click();
  await button(/Free Trial/).click();
  await shell.getByRole('combobox', { name: 'Model' }).click();
  await shell.getByRole('option', { name: 'deepseek-v4-pro' }).click();
  await button('Change').click();
  await button('openai-chat').click();
  await button('Save & Start').click();
  await say(shell, 'And now?');
  await see('deepseek-v4-pro over openai-chat');
  expect(await secret('api-key')).toMatch(/^login-token/);
  expect(await shell.evaluate('JSON.stringify(localStorage)')).not.toContain('login-token');
});

test('an expired token ends the login and its route', async () => {
  account.expireTokens();
  await say(desktop.shell, 'Still there?');
  await desktop.shell.locator('.notice-card').last().waitFor();
  await checkScreen('expired-chat');
  await openModelSettings();
  await see('Your login has expired');
  const left = [await secret('api-key'), await secret('official-jwt'), await storedUrl()];
  expect(left).toEqual(['', '', undefined]);
});

test('logging out keeps the route of another channel, and a full account refuses a login', async () => {
  await logIn();
  await logOut('Old laptop');
  await desktop.shell.evaluate(`localStorage['kivoagent-base-url'] = '${model.url}'`);
  await desktop.call('safeEncryptStore', 'kivoagent', 'api-key', 'own-key');
  await logOut('(this device)');
  await see('You are not logged in.');
  expect(account.deviceNames()).toEqual([]);
  const left = [await secret('api-key'), await secret('official-jwt'), await storedUrl()];
  expect(left).toEqual(['own-key', '', model.url]);

  for (const name of ['Office', 'Home']) account.bind(name, name);
  await logIn();
  await see('device limit');
  await see('Office');
});
