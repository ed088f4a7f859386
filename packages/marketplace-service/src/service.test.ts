import { readdirSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { PNG } from 'pngjs';
import { expect, test } from 'vitest';
import { startMarketplace } from '../../../testing/marketplace-service.ts';
import { sha256 } from '../../../testing/sample-package.ts';
import { Database } from './database.ts';
import { reencodeImage } from './images.ts';
import { DATABASE_FILE, startMarketplaceService } from './service.ts';

const api = '/api/marketplace';

test('the presets are seeded once, and can be downloaded and previewed', async () => {
  const seedDir = 'resources/presets';
  const { url, folder, request } = await startMarketplace({ seedDir });
  await (await startMarketplaceService({ port: 0, folder, seedDir })).close();

  const { items } = await request('GET', `${api}/families`);
  const notes = items.find((one: { family: { title: string } }) => one.family.title === 'Notes');
  expect(notes.family.localized_title).toEqual({ en: 'Notes', 'zh-CN': '笔记' });
  const { release_id, artifact_sha256, variant_id } = notes.latest_release;
  expect((await request('GET', `${api}/variants/${variant_id}/releases`)).releases).toHaveLength(1);
  const download = await fetch(`${url}${api}/artifacts/${artifact_sha256}`);
  expect(sha256(await download.bytes())).toBe(artifact_sha256);

  const preview = await fetch(`${url}${api}/releases/${release_id}/preview`);
  expect(preview.headers.get('content-security-policy')).toMatch(/^sandbox allow-scripts;/);
  expect(await preview.text()).toContain('<body');
  const outside = await request('GET', `${api}/releases/${release_id}/preview/..%2Fapp.kivo`);
  expect(outside.status).toBe(404);
});

test("a forged or stale request cannot change another publisher's app", async () => {
  const { request, signIn, publish, proposeRelease } = await startMarketplace();
  const [ada, eve] = [await signIn('ada'), await signIn('eve')];
  const first = await publish(ada);
  const { body: stale } = await proposeRelease(ada, { version: '3.0.0' });
  const second = await publish(ada, { version: '2.0.0' });
  const { body } = await proposeRelease(ada, { version: '3.0.0' });
  const { body: unrelated } = await proposeRelease(eve, { id: 'app.local.other' });
  const graft = { kind: 'create_variant', family_id: first.family_id, proposed_variant_id: 'v' };

  const cases: [string | undefined, object, string][] = [
    [undefined, body, 'E_UNAUTHORIZED'],
    ['guess', body, 'E_UNAUTHORIZED'],
    [eve, body, 'E_FORBIDDEN'],
    [ada, stale, 'E_OPTIMISTIC_LOCK_FAILED'],
    [ada, { ...body, version: '2.0.0' }, 'E_VERSION_NOT_HIGHER'],
    [ada, { ...body, artifact_sha256: '../x' }, 'E_BAD_REQUEST'],
    [eve, { ...unrelated, publish_context: body.publish_context }, 'E_OPTIMISTIC_LOCK_FAILED'],
    [eve, { ...unrelated, decision: graft }, 'E_LINEAGE_MISMATCH'],
  ];
  for (const [token, given, code] of cases) {
    expect(await request('POST', `${api}/releases`, token, given)).toMatchObject({ code });
  }
  const family = `${api}/families/${first.family_id}`;
  expect((await request('DELETE', family, eve)).status).toBe(403);
  const latest = `${api}/variants/${first.variant_id}/latest?installed_release_id=${first.release_id}`;
  expect(await request('GET', latest)).toMatchObject({ ok: true, latest_release: second });

  await request('POST', `${api}/artifact-pins`, eve, { release_ids: [first.release_id] });
  await request('DELETE', family, ada);
  expect((await request('GET', `${api}/families`)).items).toEqual([]);
  expect((await request('GET', `${api}/releases/${first.release_id}`)).status).toBe(200);
  expect((await request('GET', `${api}/artifacts/${second.artifact_sha256}`)).status).toBe(404);
});

test('a release is listed only after its author has uploaded the announced package', async () => {
  const { request, signIn, proposeRelease, publish } = await startMarketplace();
  const [ada, eve] = [await signIn('ada'), await signIn('eve')];
  const { body, bytes } = await proposeRelease(ada, {});
  const created = await request('POST', `${api}/releases`, ada, body);
  const signed: string = created.artifact_upload_url;
  const [unsigned = ''] = signed.split('?');
  const confirm = (token: string) =>
    request('PATCH', `${api}/releases/${created.release.release_id}/uploaded`, token, {
      sha256: body.artifact_sha256,
    });

  const uploads: [string, string | undefined, Uint8Array, string][] = [
    [signed, undefined, bytes.map((byte, at) => (at === 50 ? ~byte : byte)), 'E_DIGEST_MISMATCH'],
    [signed, undefined, bytes.subarray(1), 'E_SIZE_MISMATCH'],
    [`${signed}x`, undefined, bytes, 'E_UPLOAD_EXPIRED'],
    [unsigned, eve, bytes, 'E_UPLOAD_EXPIRED'],
  ];
  for (const [address, token, given, code] of uploads) {
    expect(await request('PUT', address, token, given)).toMatchObject({ code });
  }
  expect(await confirm(ada)).toMatchObject({ code: 'E_NOT_UPLOADED' });
  await request('PUT', unsigned, ada, bytes);
  expect(await confirm(eve)).toMatchObject({ status: 404 });
  expect((await request('GET', `${api}/families`)).items).toEqual([]);
  await confirm(ada);
  expect((await request('GET', `${api}/families`)).items).toHaveLength(1);

  // The same package carries Ada's lineage, whatever Eve declares.
  await expect(publish(eve, { bytes }, { dna_id: 'mine' })).rejects.toThrow('another lineage');
});

test('a package that was uploaded but never confirmed is removed after a day', async () => {
  const { folder, request, signIn, publish, proposeRelease } = await startMarketplace();
  const ada = await signIn('ada');
  const upload = async (id: string) => {
    const { body, bytes } = await proposeRelease(ada, { id });
    const { artifact_upload_url } = await request('POST', `${api}/releases`, ada, body);
    await request('PUT', artifact_upload_url, undefined, bytes);
    return body.artifact_sha256;
  };
  const published = await publish(ada);
  const abandoned = await upload('app.local.abandoned');
  const db = new Database(join(folder, DATABASE_FILE));
  db.run('UPDATE drafts SET expires_at = 0');
  db.close();
  const open = await upload('app.local.open');

  const packages = join(folder, 'artifacts');
  for (const name of [published.artifact_sha256, abandoned, open]) {
    utimesSync(join(packages, name), 0, 0);
  }
  await (await startMarketplaceService({ port: 0, folder })).close();
  expect(readdirSync(packages).sort()).toEqual([published.artifact_sha256, open].sort());
});

test("no publisher can appear under the name of the presets' account", async () => {
  const { request, signIn } = await startMarketplace();
  const eve = await signIn('eve');
  for (const profile of [{ display_name: 'KivoStrell' }, { username: 'kivostrell' }]) {
    const reply = await request('POST', '/api/auth/update-profile', eve, profile);
    expect(reply).toMatchObject({ status: 409 });
  }
  await expect(signIn('KivoStrell')).rejects.toThrow();
});

test('a login code works once, and guessing voids it', async () => {
  const { request, lastCode } = await startMarketplace();
  const email = 'ada@example.com';
  const send = () => request('POST', '/api/auth/send-code', undefined, { email });
  const verify = async (code: string) =>
    (await request('POST', '/api/auth/verify', undefined, { email, code, username: 'ada' })).status;

  await send();
  expect([await verify(lastCode(email)), await verify(lastCode(email))]).toEqual([200, 401]);
  await send();
  for (let guess = 0; guess < 5; guess++) await verify('wrong');
  expect([await verify(lastCode(email)), (await send()).status]).toEqual([401, 429]);
});

test.for([
  [
    'image/png',
    'iVBORw0KGgoAAAANSUhEUgAAAAQAAAAEAgMAAADUn3btAAAAD3RFWHRBdXRob3IAR1BTLWhvbWUpkh7UAAAADFBMVEX/AACqAFVVAKoAAP9QAAc5AAAAEElEQVQI12NgYAhlWMXwHwAErgH/fIKFMAAAAABJRU5ErkJggg==',
  ],
  [
    'image/jpeg',
    '/9j/4QAQRXhpZgAAR1BTLWhvbWX/4AAQSkZJRgABAQAAAQABAAD/2wBDAAMCAgICAgMCAgIDAwMDBAYEBAQEBAgGBgUGCQgKCgkICQkKDA8MCgsOCwkJDRENDg8QEBEQCgwSExIQEw8QEBD/2wBDAQMDAwQDBAgEBAgQCwkLEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBD/wAARCAAEAAQDAREAAhEBAxEB/8QAFAABAAAAAAAAAAAAAAAAAAAACP/EABoQAAAHAAAAAAAAAAAAAAAAAAABBhZUodH/xAAVAQEBAAAAAAAAAAAAAAAAAAAGCP/EABsRAAEEAwAAAAAAAAAAAAAAAAAGF1SxGNHS/9oADAMBAAIRAxEAPwALvpRzKPRcWOqAiVyK34W8q9n/2UdQUy1ob21l',
  ],
  [
    'image/webp',
    'UklGRnYAAABXRUJQVlA4WAoAAAAIAAAAAwAAAwAAVlA4IEgAAABwAwCdASoEAAQAAgA0JagCdGuA/gGEAfwD2/7sA/QAGBrNsAAA/vneRWKf/+oYInZ3//y2zOa5f/9xn/v2/lRBeDPvV53dgABFWElGCAAAAEdQUy1ob21l',
  ],
])('a screenshot of type %s is re-encoded, without its metadata', async ([type, base64 = '']) => {
  const { url, request, signIn, publish } = await startMarketplace();
  const preview_image_data_url = `data:${type};base64,${base64}`;
  const { release_id } = await publish(await signIn('ada'), {}, { preview_image_data_url });
  const { release } = await request('GET', `${api}/releases/${release_id}`);
  const image = await fetch(url + release.preview_image_path);
  expect(image.headers.get('content-type')).toBe(type);
  expect(atob(base64)).toContain('GPS-home');
  const served = Buffer.from(await image.arrayBuffer());
  expect(served.toString('latin1')).not.toContain('GPS-home');
  await expect(
    reencodeImage(`data:${type};base64,${served.toString('base64')}`),
  ).resolves.toContain(type);
});

test('an image that cannot be decoded, or has too many pixels, is refused', async () => {
  const huge = PNG.sync.write(new PNG({ width: 5001, height: 5000 }), { filterType: 0 });
  for (const bytes of [huge, huge.subarray(0, 60), Buffer.from('<svg onload="alert(1)"/>')]) {
    const dataUrl = `data:image/png;base64,${bytes.toString('base64')}`;
    await expect(reencodeImage(dataUrl)).rejects.toThrow('must be a still PNG, JPEG or WebP');
  }
});
