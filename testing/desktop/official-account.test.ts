import type { ProviderEntry } from '@kivostrell/model-catalog';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { checkScreen } from '../check-screen.ts';
import { type OpenDesktop, openDesktop } from '../desktop-driver.ts';
import { type ModelServer, startModelServer } from '../model-server.ts';
import { say } from '../scripted-chat.ts';
import { CAPTCHA_ANSWER, SMS_CODE, startAccountService } from '../services/account.ts';
import { startCatalogService } from '../services/catalog.ts';
import { shippedCatalog, shippedProvider } from '../shipped-catalog.ts';

let model: ModelServer;
let account: Awaited<ReturnType<typeof startAccountService>>;
let catalog: Awaited<ReturnType<typeof startCatalogService>>;
let desktop: OpenDesktop;

beforeAll(async () => {
  model = await startModelServer({
    turns: ({ protocol, body }) => ({ text: `${body.model} over ${protocol}` }),
  });
  account = await startAccountService(model, '/accounts');
  const official: ProviderEntry = {
    ...shippedProvider('anthropic'),
    id: 'kivostrell-official',
    label: { en: 'Makers' },
    matchers: { hosts: [] },
    loginEndpoint: `${account.url}/accounts`,
    protocols: [
      {
        protocol: 'anthropic',
        baseUrl: `${account.url}/anthropic`,
        path: '/v1/messages',
        isDefault: true,
      },
    ],
  };
  const providers = [official, ...shippedCatalog.providers];
  catalog = await startCatalogService(() => ({ ...shippedCatalog, data_version: 1e9, providers }));
  desktop = await openDesktop({
    env: { KIVOSTRELL_OFFICIAL_API: account.url, KIVOSTRELL_CATALOG_URL: catalog.url },
  });
});
afterAll(async () => {
  await desktop?.close();
  await Promise.all([account, catalog, model].map((server) => server?.close()));
});

const button = (name: string | RegExp) => desktop.shell.getByRole('button', { name, exact: true });
const see = (text: string) =>
  desktop.shell.getByText(text).filter({ visible: true }).first().waitFor();
const secret = async (key: string) =>
  ((await desktop.call('safeDecryptLoad', 'kivoagent', key)) as { value?: string }).value ?? '';
const storedUrl = () => desktop.shell.evaluate("localStorage['kivoagent-base-url']");

async function enter(label: string, text: string): Promise<void> {
  const field = desktop.shell.getByLabel(label, { exact: true });
  await field.fill(text);
  await field.press('Enter');
}

async function openModelSettings(): Promise<void> {
  await button('Settings').click();
  await button(/^Model Settings/i).click();
}

async function logIn(opener = /^Log in with/): Promise<void> {
  await button(opener).click();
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
  await checkScreen(desktop, 'login');
  await enter('Characters in the image', CAPTCHA_ANSWER);
  await enter('Code', '000000');
  await see('That code is not correct');
  expect(await button(/^Resend in/).isDisabled()).toBe(true);
  await checkScreen(desktop, 'code');
  await enter('Code', SMS_CODE);
  await see('4.48M of 10M tokens used');
  await checkScreen(desktop, 'account');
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

  // Who leaves during a save stays where they went.
  await button('Settings').click();
  await button(/Free Trial/).click();
  await button('Save & Start').waitFor();
  await shell.evaluate(`for (const name of ['Save & Start', 'Settings'])
    [...document.querySelectorAll('button')].find((one) => one.innerText === name).click()`);
  await expect.poll(storedUrl).toContain('/anthropic');
  await see('Online');
  for (let call = 0; call < 3; call++) await desktop.call('kivoagentGetRuntimeMetadata');
  await button(/Free Trial/).waitFor();
  await button('KivoAgent Chat').first().click();
});

test('an expired token ends the login and its route', async () => {
  account.expireTokens();
  await say(desktop.shell, 'Still there?');
  await see('Login needed');
  await checkScreen(desktop, 'expired-chat');
  await button(/Open Settings/).click();
  await button('Log in with phone number').waitFor();
  await see('Your login has expired');
  const left = [await secret('api-key'), await secret('official-jwt'), await storedUrl()];
  expect(left).toEqual(['', '', undefined]);
});

test('logging out keeps the route of another channel', async () => {
  await logIn();
  await logOut('Old laptop');
  await desktop.shell.evaluate(`localStorage['kivoagent-base-url'] = '${model.url}'`);
  await desktop.call('safeEncryptStore', 'kivoagent', 'api-key', 'own-key');
  await logOut('(this device)');
  await see('You are not logged in.');
  expect(account.deviceNames()).toEqual([]);
  const left = [await secret('api-key'), await secret('official-jwt'), await storedUrl()];
  expect(left).toEqual(['own-key', '', model.url]);
});

test('the official catalog provider takes a login in place of a key', async () => {
  const { shell } = desktop;
  await shell.getByRole('tab', { name: 'Official Key' }).click();
  await shell.getByRole('combobox', { name: /^AI Provider/ }).click();
  await shell.getByRole('option', { name: /Makers/ }).click();
  await logIn();
  await button(/^Logged in/).waitFor();
  await checkScreen(desktop, 'official-key');
  await button('Save & Start').click();
  await shell.getByRole('tab', { name: 'Official Key' }).waitFor({ state: 'detached' });
  expect(await secret('api-key')).toBe(await secret('official-jwt'));
});

test('an account at its device limit refuses a login and lists the devices', async () => {
  for (const name of ['Office', 'Home']) account.bind(name, name);
  await openModelSettings();
  await logIn(/^Logged in/);
  await see('device limit');
  await see('Office');
});
