import { expect, test, vi } from 'vitest';
import { checkUrlAllowed } from './allowlist.ts';
import {
  classifyBrowserNetworkRisk,
  createClearBrowserNetworkRiskState,
  nextBrowserNetworkRiskState,
} from './network-risk.ts';
import { placeInShell, readRectangle } from './placement.ts';
import { resolveBrowserAcceptLanguages } from './profile.ts';
import { redactBrowserUrlForOutput } from './redact-url.ts';
import { resolveBrowserWebviewUrl, shouldPreserveOpenerPopup } from './url-rules.ts';
import { describeProblem } from './web-page.ts';

const MASK = '%5BREDACTED%5D';

test.for([
  ['https://ada:pw@A.example:443?token=1&ok=1&token=2', `https://a.example/?token=${MASK}&ok=1`],
  ['https://a.example/?q=a%20b#/app?tab=token', 'https://a.example/?q=a%20b#/app?tab=token'],
  ['https://a.example/#/app?apiKey=1&tab=2', `https://a.example/#/app?apiKey=${MASK}&tab=2`],
  ['https://a.example/#access_token=1', `https://a.example/#access_token=${MASK}`],
  ['https://a.example/#source-code', 'https://a.example/#source-code'],
  ['data:text/plain,secret', 'data:...'],
  ['no address', ''],
])('%s is reported as "%s"', ([url, reported]) => {
  expect(redactBrowserUrlForOutput(url)).toBe(reported);
});

test.for<[string, unknown, boolean]>([
  ['https://Shop.Example./cart', [7, ' SHOP.example '], true],
  ['https://a.b.shop.example', ['*.shop.example'], true],
  ['https://shop.example', ['*.shop.example'], false],
  ['https://evilshop.example', ['*.shop.example', 'shop.example'], false],
  ['https://shop.example', ['*.'], false],
  ['https://shop.example', ['*'], true],
  ['https://shop.example', '*', false],
  ['file:///etc/passwd', ['*'], false],
])('%s under the allowlist %j: %s', ([url, allowlist, allowed]) => {
  vi.spyOn(console, 'warn').mockReturnValue();
  expect(checkUrlAllowed(url, allowlist).allowed).toBe(allowed);
});

test.for<[string, boolean]>([
  ['https://accounts.google.com/signin', true],
  ['https://accounts.google.com.evil.example/signin', false],
  ['https://github.com/login/oauth/authorize', true],
  ['https://github.com/apps/oauth/x', false],
  ['https://team.okta.com/', true],
  ['https://a.example/SAML/start', true],
  ['https://a.example/samples', false],
  ['file:///oauth/x', false],
])('%s opens as a sign-in popup: %s', ([url, isPopup]) => {
  expect(shouldPreserveOpenerPopup(url)).toBe(isPopup);
});

test('the launch URL is https or a page of an app', () => {
  const given = [
    ' https://a.example ',
    'kivostrell://apps/x/',
    'kivostrell://libs/x',
    'http://a.b',
  ];
  const resolved = ['https://a.example', 'kivostrell://apps/x/', undefined, undefined];
  expect(given.map(resolveBrowserWebviewUrl)).toEqual(resolved);
});

test('the language list falls back to the base language and to English', () => {
  expect(['zh_cn', 'en-US', 'en', 'de'].map(resolveBrowserAcceptLanguages)).toEqual([
    'zh-CN,zh;q=0.9,en;q=0.8',
    'en-US,en;q=0.9',
    'en',
    'de,en;q=0.8',
  ]);
});

test.for<[number, string, Record<string, string>, string | undefined, string]>([
  [403, 'Document', {}, 'blocked', 'blocked'],
  [429, 'XHR', {}, 'rate_limited', 'clear'],
  [403, 'Fetch', { 'CF-Ray': 'x' }, 'site_requires_human_verification', 'clear'],
  [200, 'Document', { 'CF-Ray': 'x', server: 'cloudflare' }, undefined, 'clear'],
  [403, 'Document of a frame', {}, 'blocked', 'clear'],
  [200, 'Fetch', { 'cf-mitigated': 'A CHALLENGE' }, 'site_requires_human_verification', 'clear'],
])('a %i for a %s with %j signals %s', ([status, resourceType, headers, kind, tabStatus]) => {
  const url = 'https://a.example/?token=hidden';
  const response = { url, status, resourceType: resourceType.split(' ')[0] ?? '', headers };
  const isOfTopFrame = !resourceType.endsWith('frame');
  const signal = classifyBrowserNetworkRisk({ ...response, isOfTopFrame });
  const clear = createClearBrowserNetworkRiskState();
  const state = signal ? nextBrowserNetworkRiskState(signal, clear) : clear;
  expect([signal?.kind, state.status]).toEqual([kind, tabStatus]);
  expect(JSON.stringify(state)).not.toMatch(/hidden|CHALLENGE/);
});

test.for<[unknown, number, number[] | undefined]>([
  [{ x: 16, y: 96, width: 640, height: 480 }, 1, [216, 136, 640, 480]],
  [{ x: 900, y: 600, width: 500, height: 400 }, 1, [1100, 640, 100, 120]],
  [{ x: -50, y: 80, width: 1e9, height: 100 }, 1.5, [200, 160, 1000, 150]],
  [{ x: 980, width: 500, height: 400 }, 1, undefined],
  [{ x: 'left', width: 500, height: 400 }, 1, undefined],
  [null, 1, undefined],
])('a tab reported at %j and zoom %d stays inside its app', ([reported, zoom, expected]) => {
  const shell = { x: 200, y: 40, width: 1000, height: 720 };
  const placed = placeInShell(readRectangle(reported), shell, zoom);
  expect(placed && Object.values(placed)).toEqual(expected);
});

test('a site that asks for a password has not failed, unlike one that cannot be found', () => {
  const codes = ['ERR_NAME_NOT_RESOLVED', 'ERR_ABORTED', 'ERR_INVALID_AUTH_CREDENTIALS'];
  const problems = codes.map((code) => describeProblem({ url: '', code, isTopFrame: true }));
  expect(problems.map(Boolean)).toEqual([true, false, false]);
});
