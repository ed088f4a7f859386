// Downloads and uploads against a storage that misbehaves.
import { once } from 'node:events';
import { createServer, type IncomingHttpHeaders, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { expect, onTestFinished, test } from 'vitest';
import { sha256 } from '../../testing/sample-package.ts';
import { downloadArtifact } from './artifact-download.ts';
import { uploadReleaseArtifact } from './artifact-upload.ts';
import { marketFetch } from './market-fetch.ts';

type Answer = number | ((response: ServerResponse) => void);

const content = 'package bytes';
const drop: Answer = (response) => response.destroy();
const cut: Answer = (response) =>
  response.writeHead(200, { 'content-length': 99 }).write('pack', () => response.destroy());

const stall: Answer = (response) => response.writeHead(200).write('pack');

/** Gives each request the next answer. */
async function serve(answers: Answer[]) {
  const requests: { headers: IncomingHttpHeaders; body: string }[] = [];
  const server = createServer(async (request, response) => {
    const answer = answers[requests.length] ?? 500;
    requests.push({ headers: request.headers, body: await text(request) });
    if (typeof answer === 'number') response.writeHead(answer).end(content);
    else answer(response);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => server.close().closeAllConnections());
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, requests };
}

test.for<[string, Answer[], object, number?]>([
  ['a late CDN', [404, 404, 200], { ok: true, buf: Buffer.from(content) }],
  ['a missing package', [404, 404, 404], { errorCode: 'artifact_pending_propagation' }],
  ['an expired signature', [403], { errorCode: 'sign_expired' }],
  ['a broken storage', [503], { errorCode: 'oss_unavailable' }],
  ['a refusal', [429], { errorCode: 'download_failed', error: 'HTTP 429' }],
  ['a cut', [cut], { error: expect.stringMatching(/^The download was interrupted/) }],
  ['a stall', [stall], { error: 'The download was interrupted (nothing came for 0.5 s)' }],
  ['one byte too many', [200], { error: 'artifact too large (13 bytes)' }, 12],
])('a download meets %s', async ([, answers, expected, maxBytes = content.length]) => {
  const { url, requests } = await serve(answers);
  const maxSilenceMs = answers.includes(stall) ? 500 : undefined;
  const limits = { maxBytes, retryDelayMs: 1, maxSilenceMs };
  const digest = sha256(content).toUpperCase();
  expect(await downloadArtifact(url, digest, undefined, limits)).toMatchObject(expected);
  expect(requests).toHaveLength(answers.length);
});

test.for<[string, Answer[], object]>([
  ['a storage that accepts it', [200], { ok: true, via: 'oss-direct' }],
  ['an expired signature', [403], { via: 'oss-direct', errorCode: 'sign_expired' }],
  ['an unreachable storage', [drop, 201], { ok: true, via: 'backend-proxy' }],
  ['a refusing fallback', [drop, 413], { status: 413, errorCode: 'upload_failed' }],
  ['no connection at all', [drop, drop], { via: 'backend-proxy', errorCode: 'upload_failed' }],
])('an upload meets %s', async ([, answers, expected]) => {
  const { url, requests } = await serve(answers);
  // Sent in several writes, but not chunked: a storage wants to know the length.
  const large = content.repeat(10_000);
  const result = await uploadReleaseArtifact({
    uploadUrl: `${url}/put?signature=s3cret`,
    artifact: new DataView(new TextEncoder().encode(`--${large}--`).buffer, 2, large.length),
    sha256: sha256(large),
    baseUrl: url,
    authToken: 't',
  });
  expect(result).toMatchObject(expected);
  expect(JSON.stringify(result)).not.toContain('s3cret');
  const received = requests.map(({ headers, body }) => [
    headers.authorization,
    headers['content-length'],
    body === large,
  ]);
  expect(received).toEqual(
    [undefined, 'Bearer t'].slice(0, answers.length).map((token) => [token, '130000', true]),
  );
});

test('the token follows a redirect only within its origin', async () => {
  const redirectTo = (location: string) => (response: ServerResponse) =>
    response.writeHead(302, { location }).end();
  const other = await serve([200]);
  const service = await serve([redirectTo('/moved'), redirectTo(other.url)]);
  expect(await marketFetch(service.url, 'a', { authToken: 't' })).toMatchObject({ body: content });
  const tokens = [...service.requests, ...other.requests].map((one) => one.headers.authorization);
  expect(tokens).toEqual(['Bearer t', 'Bearer t', undefined]);
});
