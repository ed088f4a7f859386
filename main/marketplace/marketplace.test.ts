// The client's channels against the real service.
import { cpSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Desktop } from '@kivostrell/desktop-runtime/interface';
import { unzipSync } from 'fflate';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import type { MarketplaceCalls, PreparedPackage } from '../../contracts/ipc/marketplace.ts';
import {
  type MarketplaceInstallProgress,
  targetOfDecision,
} from '../../contracts/marketplace/records.ts';
import { lineageOf } from '../../contracts/package/lineage.ts';
import { useInstallFolders } from '../../testing/install-folders.ts';
import { startMarketplace } from '../../testing/marketplace-service.ts';
import { startModelServer } from '../../testing/model-server.ts';
import {
  sampleAppId as appId,
  forgetInstalledApps,
  readFiles,
  requestFor,
  sampleFiles,
  writeFiles,
  zipOf,
} from '../../testing/sample-package.ts';
import { serveOnLoopback } from '../../testing/services/serve.ts';
import { shellFrame } from '../../testing/shell-caller.ts';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { buildAppLayoutForBranchOps } from '../app-branch/branch-deps.ts';
import { executeMerge } from '../app-branch/ops.ts';
import { getAppsRoot, resolveAppDir } from '../app-home/app-paths.ts';
import { buildForkManifestWrite } from '../app-index/lineage.ts';
import { deleteApp } from '../app-lifecycle/delete-app.ts';
import { setDesktop } from '../core/desktop.ts';
import { getUserDataDir } from '../core/paths.ts';
import * as engineBridge from '../engine-bridge/engine-bridge.ts';
import { type InstallRequest, installService } from '../install/install-service.ts';
import { dispatchCall } from '../ipc/registry.ts';
import { flushAnalytics, trackEvent } from '../logs/analytics.ts';
import { uploadDiagnostic } from '../logs/diagnostics.ts';
import { listInstalledMarketplaceApps } from '../marketplace-view/local-apps.ts';
import { publishApp } from '../marketplace-view/publish-app.ts';
import { connectSubsystems } from '../wiring.ts';
import { loadConfig, setConfig } from './config.ts';
import { start } from './entry.ts';
import { marketplaceFile } from './files.ts';
import { findPreparedBytes } from './prepare-package.ts';

start();
connectSubsystems();

type Name = keyof MarketplaceCalls extends `marketplace:${infer Rest}` ? Rest : never;
type Call<N extends Name> = MarketplaceCalls[`marketplace:${N}`];

const progress: MarketplaceInstallProgress[] = [];

function call<N extends Name>(name: N, ...args: Parameters<Call<N>>) {
  const send = (_channel: string, record: unknown) => progress.push(record as never) > 0;
  const reply = dispatchCall({ ...shellFrame(), send }, `marketplace:${name}`, args);
  return reply as Promise<ReturnType<Call<N>>>;
}

function success<Reply extends { ok: boolean }>(reply: Reply) {
  expect(reply).toMatchObject({ ok: true });
  return reply as Extract<Reply, { ok: true }>;
}

async function useMarketplace(options?: Parameters<typeof startMarketplace>[0]) {
  await useInstallFolders();
  const market = await startMarketplace(options);
  vi.stubEnv('KIVOSTRELL_MARKETPLACE_URL', market.url);
  return market;
}

async function importApp(manifest = {}, files = {}, options: Partial<InstallRequest> = {}) {
  const request = requestFor(zipOf(sampleFiles(manifest, files)), {
    installMode: 'main',
    ...options,
  });
  success(await installService.installArtifact(request));
}

const editApp = (html: string, modes = ['main', 'branch'] as ('main' | 'branch')[]) => {
  for (const mode of modes) writeFiles(resolveAppDir(appId, mode), { 'index.html': html });
};
const readCopy = (mode: 'main' | 'branch') => readFiles(resolveAppDir(appId, mode));
const prepare = async (version: string) =>
  success(await call('prepare-package', appId, { version }));

/** What the shell does with a prepared package. */
async function publish({ size, sha256, version, ...lineage }: PreparedPackage) {
  const decided = await call('publish:decide', {
    ...lineage,
    manifest_app_id: appId,
    proposed_version: version,
    proposed_artifact_sha256: sha256,
  });
  if (!decided.ok) return decided;
  const { decision } = decided;
  const request = {
    ...{ decision, version, manifest_app_id: appId, changelog: '', capability_summary: [] },
    expected_previous_release_id:
      decision.kind === 'create_release' ? decision.previous_release_id : null,
    artifact_sha256: sha256,
    artifact_size: size,
    publish_context: lineage,
  };
  const { release } = success(await call('publish:create-release', { request }));
  const published = { ...release, ...targetOfDecision(decision) };
  await call('save-publish-record', appId, version, sha256);
  await call('update-subscription', { ...published, app_id: appId });
  return { ok: true as const, decision, published };
}

describe('the account', () => {
  test("an older file's token moves to the secret store, and stays with its service", async () => {
    const { url } = await useMarketplace();
    const file = marketplaceFile('marketplace-config.json');
    const old = { base_url: `${url}/API/Marketplace/?a#b`, bearer_token: 't0ken', user_id: 'ada' };
    writeFiles('', { [file]: JSON.stringify(old) });

    const snapshot = await call('get-config');
    expect(snapshot).toMatchObject({ base_url: url, authenticated: true, username: 'ada' });
    expect(JSON.stringify([snapshot, readFiles(getUserDataDir())])).not.toContain('t0ken');
    expect(statSync(file).mode & 0o777).toBe(0o600);
    expect(loadConfig().bearer_token).toBe('t0ken');

    // The user moves to a computer on which they have another name.
    const former = getUserDataDir();
    cpSync(former, await useTemporaryUserData(), { recursive: true });
    expect(loadConfig().bearer_token).toBe('t0ken');

    expect(await call('set-config', { base_url: 'file:///x' })).toMatchObject({ ok: false });
    await call('set-config', { base_url: 'https://other.example/market/' });
    expect(loadConfig()).toMatchObject({ base_url: 'https://other.example', bearer_token: '' });
    await call('set-config', { base_url: '' });
    expect(loadConfig()).toMatchObject({ base_url: url, bearer_token: '', username: '' });
  });

  test('usage events and error reports follow the address of the marketplace', async () => {
    await useMarketplace();
    const paths: (string | undefined)[] = [];
    const service = await serveOnLoopback((request) => {
      paths.push(new URL(request.url).pathname);
      return new Response('{}');
    });
    onTestFinished(async () => void (await service.close()));
    success(await call('set-config', { base_url: service.url }));
    trackEvent('app_launch');
    await flushAnalytics();
    await uploadDiagnostic({ appId: 'a', code: 'js_error', message: 'x', diagnostic: '' });
    expect(paths).toEqual(['/api/analytics/events', '/api/marketplace/feedback']);
  });

  test('a phone login inherits nothing from the previous account, and can merge with it', async () => {
    const { lastCode } = await useMarketplace({ captcha: true });
    const [email, phone] = ['ada@example.com', '13800138000'];
    await call('auth:send-code', email);
    success(await call('auth:verify', email, lastCode(email), 'ada'));
    success(await call('set-config', { user_display_name: 'Ada L.' }));
    expect(await call('auth:check-username', ' ADA ')).toMatchObject({ available: false });

    expect(await call('auth:send-sms', phone)).toMatchObject({ code: 'CAPTCHA_FAILED' });
    const { captchaId } = await call('auth:captcha');
    success(await call('auth:send-sms', phone, captchaId, lastCode('captcha')));
    expect(await call('auth:verify-sms', phone, lastCode(phone))).toMatchObject({
      code: 'E_USERNAME_REQUIRED',
      status: 400,
    });
    success(await call('auth:verify-sms', phone, lastCode(phone), 'bob'));
    const phone_masked = '138****8000';
    expect(loadConfig()).toMatchObject({ email: '', user_display_name: 'bob', phone_masked });

    await call('auth:bind-email-send-code', email);
    const bound = await call('auth:bind-email-verify', email, lastCode(email));
    expect(bound).toMatchObject({ merged: true });
    expect(loadConfig()).toMatchObject({ email, user_display_name: 'Ada L.', phone_masked });
    success(await call('publisher-releases'));
  });
});

describe('installing', () => {
  test('a release goes to the main copy and spares unmerged edits', async () => {
    const market = await useMarketplace();
    const token = await market.signIn('ada');
    const install = async (version: string) => {
      const release = await market.publish(token, { version });
      progress.length = 0;
      const replies = await Promise.all([call('install', release), call('install', release)]);
      expect(replies).toEqual(Array(2).fill({ ok: true, app_id: appId }));
      expect(await call('get-installed-lineage', appId)).toMatchObject({
        lineage: { variantId: release.variant_id, releaseId: release.release_id },
      });
      return [readCopy('main')['index.html'], readCopy('branch')['index.html']];
    };
    expect(await install('1.0.0')).toEqual(['v1.0.0', 'v1.0.0']);
    const phases = new Set(progress.map(({ phase }) => phase));
    expect([...phases]).toEqual(['download', 'install', 'done']);
    expect(await install('1.1.0')).toEqual(['v1.1.0', 'v1.1.0']);
    editApp('mine', ['branch']);
    expect(await install('1.2.0')).toEqual(['v1.2.0', 'mine']);
  });

  test("a stranger's app of the same id installs beside the user's own", async () => {
    const market = await useMarketplace();
    await importApp({ name: 'Diary' }, { 'index.html': 'mine' });
    const release = await market.publish(await market.signIn('eve'), { version: '9.0.0' });
    const withoutFamily = { ...release, family_id: undefined as never };
    expect(await call('install', withoutFamily)).toMatchObject({ ok: false });
    const { app_id } = success(await call('install', release));
    expect(readFiles(resolveAppDir(app_id, 'main'))['index.html']).toBe('v9.0.0');
    expect(readCopy('main')['index.html']).toBe('mine');
  });

  test('a release continues what the user had as a file if they say that it is the same app', async () => {
    const market = await useMarketplace();
    const message = vi.fn(async () => ({ button: 2 }));
    setDesktop({ dialogs: { message } } as unknown as Desktop);
    onTestFinished(() => setDesktop(undefined));
    // Its maker had not published yet, and an older version of the program gave it a random lineage.
    await importApp({ meta: { dna_id: 'random' } });
    const token = await market.signIn('ada');
    for (const version of ['1.1.0', '1.2.0']) {
      const release = await market.publish(token, { version });
      expect(await call('install', release)).toEqual({ ok: true, app_id: appId });
      expect(readCopy('main')['index.html']).toBe(`v${version}`);
    }
    expect(message).toHaveBeenCalledOnce();
  });

  test("another publisher's app gets the place and data of an app only if the user agrees", async () => {
    const market = await useMarketplace();
    let button = 0;
    const message = vi.fn(async () => ({ button }));
    setDesktop({ dialogs: { message } } as unknown as Desktop);
    onTestFinished(() => setDesktop(undefined));
    const diary = await market.publish(await market.signIn('ada'), { html: 'diary' });
    success(await call('install', diary));
    const manifest = JSON.parse(String(readCopy('main')['manifest.json']));
    const copied = { dna_id: lineageOf(manifest).dna_id };
    const better = await market.publish(await market.signIn('eve'), { html: 'better' }, copied);

    expect(await call('install', better)).toMatchObject({ errorCode: 'E_CONFLICT_USER_CANCEL' });
    button = 1;
    const { app_id } = success(await call('install', better));
    expect(app_id).not.toBe(appId);
    expect(success(await call('install', better)).app_id).toBe(app_id);
    expect(readCopy('main')['index.html']).toBe('diary');
    expect(message).toHaveBeenCalledTimes(2);

    // The data of a deleted app wait for its own publisher.
    for (const id of [appId, app_id]) await deleteApp(id);
    expect(success(await call('install', better)).app_id).toBe(app_id);
    expect(message).toHaveBeenCalledTimes(3);
    expect(success(await call('install', diary)).app_id).toBe(appId);
    expect(message).toHaveBeenCalledTimes(3);
  });

  test('an error after the commit does not turn into a failed install', async () => {
    const market = await useMarketplace();
    writeFiles(marketplaceFile('app-update-state.json'), { 'in-the-way': '' });
    success(await call('install', await market.publish(await market.signIn('ada'))));
    expect(progress.at(-1)?.phase).toBe('done');
  });
});

test('a damaged package, an expired token and a missing service each say so and change nothing', async () => {
  const market = await useMarketplace();
  await importApp();
  await call('set-config', { bearer_token: await market.signIn('ada') });
  const { published } = success(await publish(await prepare('1.0.0')));
  const update = await prepare('2.0.0');
  const readState = () => [readFiles(getAppsRoot()), readFiles(marketplaceFile(''))];
  const before = readState();
  const errorOf = async (reply: Promise<object>) => Reflect.get(await reply, 'error');
  const review = () => call('prepare-branch-review', { ...published, app_id: appId });

  const stored = join(market.folder, 'artifacts', published.artifact_sha256, 'app.kivo');
  writeFiles('', { [stored]: readFileSync(stored).fill(0, 50, 51) });
  expect(await errorOf(call('install', published))).toMatch(/^sha256 mismatch/);
  expect(progress.at(-1)).toMatchObject({ phase: 'error', percent: 100 });
  expect(await errorOf(review())).toMatch(/^sha256 mismatch/);

  market.expireTokens();
  for (const reply of [publish(update), call('set-config', { user_display_name: 'A' })]) {
    expect(await errorOf(reply)).toBe('Your marketplace sign-in has expired. Sign in again.');
  }

  await market.stop();
  expect(await errorOf(publish(update))).toMatch(/^The marketplace at .* cannot be reached/);
  expect(await errorOf(call('install', published))).toMatch(/cannot be downloaded .*ECONNREFUSED/);
  expect(readState()).toEqual(before);

  await useInstallFolders();
  vi.stubEnv('KIVOSTRELL_MARKETPLACE_URL', '');
  expect(await errorOf(call('list-families'))).toMatch(/^No marketplace is set/);
});

describe('publishing', () => {
  test("a package holds none of its author's private files, and no key", async () => {
    await useMarketplace();
    await importApp(
      {},
      { 'app.js': 'const placeholder = "sk-xxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxx"' },
    );
    const main = resolveAppDir(appId, 'main');
    const planted = ['.env', 'secrets.json', 'data/app.sqlite', 'app.db', 'app.db-wal', 'out.log']
      .concat(['logs/run.txt', 'feedback.jsonl', 'session.json', 'devlog.json', 'dna.json'])
      .concat(['setup.json', 'setup.json.bak', 'kivo.json'])
      .map((name) => [name, '{}']);
    writeFiles(main, Object.fromEntries(planted));
    const packed = Object.keys(unzipSync(findPreparedBytes((await prepare('1.0.0')).sha256)));
    expect(packed).toEqual(['manifest.json', 'app.js', 'index.html']);

    for (const prefix of ['sk-', 'AIza']) {
      writeFiles(main, { 'app.js': `const key = "${prefix}${'a1B2'.repeat(9)}"` });
      expect(await call('prepare-package', appId), prefix).toEqual({
        ok: false,
        error: 'app.js seems to contain a secret key. Remove it before you publish.',
      });
    }
  });

  test('updates continue the family, and a change during the upload stays unpublished', async () => {
    const market = await useMarketplace();
    await importApp({ capabilities: ['storage'] });
    await call('set-config', { bearer_token: await market.signIn('ada') });
    success(await publish(await prepare('1.0.1')));
    expect(await call('has-unpublished-changes', appId)).toEqual({ changed: false });
    // The next merge copies the branch's manifest over the main copy's.
    expect(readCopy('branch')['manifest.json']).toBe(readCopy('main')['manifest.json']);
    expect(JSON.parse(readCopy('main')['manifest.json'] ?? '').version).toBe('1.0.1');

    // An agent rewrites the branch copy, and drops the lineage from its manifest.
    const manifest = { capabilities: ['timer'], meta: undefined };
    const rewritten = sampleFiles(manifest, { 'index.html': 'x'.repeat(600) });
    writeFiles(resolveAppDir(appId, 'branch'), rewritten);
    success(await executeMerge(buildAppLayoutForBranchOps(appId)));
    const context = { hasDna: true, currentVersion: '1.1.0' };
    expect((await call('generate-changelog', appId, context)).changelog).toBe(
      'Sample is updated to v1.1.0\nNew capabilities: timer\nRemoved capabilities: storage\nLarger changes to the code',
    );
    const update = await prepare('1.1.0');
    editApp('merged meanwhile');
    expect(success(await publish(update)).decision.kind).toBe('create_release');
    expect(await call('has-unpublished-changes', appId)).toEqual({ changed: true });

    const { items } = success(await call('list-families'));
    success(await call('remove-family', items[0]?.family.family_id ?? ''));
    for (const mode of ['main', 'branch'] as const)
      writeFiles(resolveAppDir(appId, mode), rewritten);
    expect(success(await publish(await prepare('1.2.0'))).decision.kind).toBe('create_release');
  });

  test('a release whose confirmation got no response counts as published', async () => {
    const market = await useMarketplace();
    const service = await serveOnLoopback(async (request) => {
      const { pathname } = new URL(request.url);
      const token = request.headers.get('authorization')?.slice('Bearer '.length);
      const { method } = request;
      const body = method === 'GET' ? undefined : await request.json();
      const reply = await market.request(method, pathname, token, body);
      if (method !== 'PATCH') return Response.json(reply, { status: reply.status });
      async function* breakOff() {
        yield new TextEncoder().encode('{');
        await sleep(50);
        throw new Error('the connection is lost');
      }
      return new Response(breakOff() as unknown as ReadableStream);
    });
    onTestFinished(async () => void (await service.close()));
    await importApp();
    const bearer_token = await market.signIn('ada');
    await call('set-config', { base_url: service.url, bearer_token });
    success(await publish(await prepare('1.0.1')));
    expect(JSON.parse(readCopy('main')['manifest.json'] ?? '').version).toBe('1.0.1');
  });

  test("an app that is published in one step gets the name in the user's language", async () => {
    const market = await useMarketplace();
    await importApp({ localized_name: { 'zh-CN': '样例' } });
    await call('set-config', { bearer_token: await market.signIn('ada') });
    const request = { appId, version: '1.0.0', changelog: '', skip_preview_confirm: true };
    await publishApp(request, 'zh');
    const { items } = success(await call('list-families'));
    expect(items).toMatchObject([{ family: { title: '样例' } }]);
  });

  test('two apps can be published at once', async () => {
    const market = await useMarketplace();
    // Both are packed before either gets its category.
    const bothPacked = Promise.withResolvers<void>();
    const model = await startModelServer({
      async turns() {
        if (model.requests.length === 2) bothPacked.resolve();
        await bothPacked.promise;
        return { text: '{}' };
      },
    });
    onTestFinished(model.close);
    const route = { provider: 'openai', baseUrl: model.url, apiKey: 'key', model: 'm' };
    const readRoute = vi.spyOn(engineBridge, 'getLlmConfig').mockReturnValue(route);
    onTestFinished(() => readRoute.mockRestore());
    await importApp();
    await importApp({ id: 'app.local.other', name: 'Other' });
    await call('set-config', { bearer_token: await market.signIn('ada') });
    const publishing = [appId, 'app.local.other'].map((id) =>
      publishApp({ appId: id, version: '', changelog: '', skip_preview_confirm: true }, 'en'),
    );
    expect(await Promise.all(publishing)).toMatchObject([{ ok: true }, { ok: true }]);
  });

  test('the token does not follow a change of service during a publish', async () => {
    const market = await useMarketplace();
    const received: string[] = [];
    // Usage statistics go to the new service at once, without a token.
    const other = await serveOnLoopback(({ url, headers }) => {
      if (headers.has('authorization')) received.push(url);
      return Response.json({});
    });
    onTestFinished(async () => void (await other.close()));
    await importApp();
    await call('set-config', { bearer_token: await market.signIn('ada') });

    const request = { appId, version: '1.0.0', changelog: '', skip_preview_confirm: true };
    const publishing = publishApp(request, 'en').catch(String);
    await setConfig({ base_url: other.url });
    expect([await publishing, received]).toMatchObject([{ ok: true }, []]);
  });

  test('an author who goes on with an app on another computer updates it for its users', async () => {
    const market = await useMarketplace();
    const token = await market.signIn('ada');
    const original = await market.publish(token);
    await call('set-config', { bearer_token: token });
    await call('install', original);
    editApp('from the other computer');
    // An edit by an agent has forked the lineage at once.
    const fork = buildForkManifestWrite(resolveAppDir(appId, 'main'));
    const { relativePath = '', content = '' } = fork.manifestWrite ?? {};
    writeFiles(resolveAppDir(appId, 'main'), { [relativePath]: content });

    for (const version of ['1.0.1', '1.0.2']) {
      const { decision } = success(await publish(await prepare(version)));
      expect(decision).toMatchObject({
        kind: 'create_release',
        variant_id: original.variant_id,
      });
    }
    expect(readCopy('main')['manifest.json']).not.toContain('forked_from');
  });

  test("an author who publishes a friend's improved copy of an app updates it for its users", async () => {
    const market = await useMarketplace();
    await call('set-config', { bearer_token: await market.signIn('ada') });
    await importApp();
    editApp('first');
    const { published } = success(await publish(await prepare('1.0.1')));
    const { dna_id } = JSON.parse(readCopy('main')['manifest.json'] ?? '').meta;
    const meta = { dna_id, variant_id: "the friend's", forked_from: { variant_id: 'another' } };
    expect(listInstalledMarketplaceApps()).toMatchObject([{ release_id: published.release_id }]);
    const confirmDowngrade = vi.fn(() => true);
    await importApp({ meta }, { 'index.html': 'improved' }, { hooks: { confirmDowngrade } });
    expect(confirmDowngrade.mock.calls).toMatchObject([[{ from_version: '1.0.1' }]]);
    // So the marketplace offers to install the author's own release again.
    expect(listInstalledMarketplaceApps()).toMatchObject([{ release_id: '' }]);
    expect(success(await publish(await prepare('1.0.2'))).decision).toMatchObject({
      kind: 'create_release',
      variant_id: published.variant_id,
    });
  });

  test("somebody else's app becomes a branch once it is changed, which its author can review", async () => {
    const market = await useMarketplace();
    const original = await market.publish(await market.signIn('ada'));
    await call('set-config', { bearer_token: await market.signIn('bob') });
    await call('install', original);
    expect(await call('can-publish', appId)).toMatchObject({ can_publish: false });
    expect(await call('prepare-package', appId)).toMatchObject({ ok: false });

    const main = resolveAppDir(appId, 'main');
    const { 'manifest.json': packed = '' } = readCopy('main');
    const { entries: _, meta: __, ...rewritten } = JSON.parse(packed);
    writeFiles(main, { 'manifest.json': JSON.stringify(rewritten) });
    expect(await call('can-publish', appId)).toMatchObject({ can_publish: true });
    writeFiles(main, { 'manifest.json': packed });

    editApp('by bob');
    const { decision, published } = success(await publish(await prepare('1.0.1')));
    expect(decision).toMatchObject({
      kind: 'create_variant',
      parent_variant_id: original.variant_id,
      forked_from_release_id: original.release_id,
    });
    expect(success(await publish(await prepare('1.0.2'))).decision.kind).toBe('create_release');

    forgetInstalledApps();
    rmSync(getAppsRoot(), { recursive: true });
    await call('install', original);
    const request = { ...published, app_id: appId };
    await call('prepare-branch-review', request);
    const review = success(await call('prepare-branch-review', request));
    expect([review.preview_html, readCopy('branch')['index.html']]).toEqual(['by bob', 'v1.0.0']);
    expect(readdirSync(join(review.incoming_dir, '..'))).toEqual([review.incoming_key]);
    expect(await call('prepare-branch-review', { ...request, app_id: '..' })).toEqual({
      ok: false,
      error: 'invalid app id',
    });
  });
});
