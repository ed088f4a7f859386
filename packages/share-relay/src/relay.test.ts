import { once } from 'node:events';
import { connect } from 'node:net';
import type { Duplex } from 'node:stream';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { HostClient } from './host-client.ts';
import { type RunningRelay, startRelay } from './relay.ts';

let relay: RunningRelay;
const clients: HostClient[] = [];

beforeEach(async () => {
  relay = await startRelay();
});
afterEach(() => {
  for (const client of clients.splice(0)) client.close();
  return relay.close();
});

async function call(method: string, path: string, body?: object, headers = {}) {
  const response = await fetch(relay.origin + path, {
    method,
    headers,
    body: JSON.stringify(body),
  });
  return response.json();
}

async function signIn(name: string) {
  const hostId = name.padEnd(32, '0');
  const { authToken } = await call('POST', '/host/sessions', { hostId });
  return {
    hostId,
    authToken,
    headers: { authorization: `Bearer ${authToken}`, 'x-host-id': hostId },
  };
}

async function connectHost(name: string, onStream: (stream: Duplex) => void = () => {}) {
  const { hostId, authToken, headers } = await signIn(name);
  const client = new HostClient({
    tunnelUrl: relay.tunnelUrl,
    hostId,
    getToken: async () => authToken,
    onStream,
    onConnect() {},
    onDisconnect() {},
  });
  clients.push(client);
  await client.connect();
  const { shortcode } = await call('POST', '/host/shortcodes', { appPath: '/a/' }, headers);
  return { hostId, headers, shortcode, link: `${relay.origin}/${shortcode}/` };
}

test("a host can neither manage nor claim another host's link", async () => {
  const [owner, thief] = [await connectHost('owner'), await connectHost('thief')];
  const path = `/host/shortcodes/${owner.shortcode}`;
  const posing = { ...thief.headers, 'x-host-id': owner.hostId };
  const refusals = [
    [await call('DELETE', path, {}, thief.headers), 'unknown_shortcode'],
    [await call('PUT', `${path}/rotate-token`, {}, thief.headers), 'unknown_shortcode'],
    [await call('DELETE', path, {}, posing), 'invalid_host_token'],
    [await call('DELETE', `/admin/shortcodes/${owner.shortcode}`), 'invalid_admin_token'],
  ];
  for (const [reply, error] of refusals) expect(reply).toEqual({ error });

  expect(await call('DELETE', path, {}, owner.headers)).toMatchObject({ revoked: true });
  const claim = { appPath: '/a/', shortcode: owner.shortcode };
  expect(await call('POST', '/host/shortcodes', claim, thief.headers)).toEqual({
    error: 'shortcode_unavailable',
  });
});

test('a hostile host loses only its own tunnel, and sets no headers of its choice', async () => {
  const replies = [
    'garbage\r\n\r\n',
    'HTTP/1.1 099 X\r\n\r\n',
    'HTTP/1.1 101 X\r\nUpgrade: x\r\nConnection: upgrade\r\n\r\n',
    'HTTP/1.1 200 OK\r\nSet-Cookie: a=1\r\nContent-Length: 2\r\n\r\nhi',
  ];
  const { link } = await connectHost('odd', (stream) => stream.end(replies.shift()));
  const { headers } = await signIn('hostile');
  for (const frame of ['text', Buffer.from([2]), Buffer.from([1, 0, 0, 0, 1]), Buffer.alloc(1e6)]) {
    const socket = new WebSocket(relay.tunnelUrl, { headers }).on('error', () => {});
    await once(socket, 'open');
    socket.send(frame);
    await new Promise((resolve) => socket.once('close', resolve));
  }
  while (replies.length > 1) expect((await fetch(link)).status).toBe(503);
  const response = await fetch(link);
  expect([await response.text(), response.headers.get('set-cookie')]).toEqual(['hi', null]);
});

test('a visitor who does not read holds up only their own stream', async () => {
  const streams: Duplex[] = [];
  const size = 64 * 1024 * 1024;
  const { link } = await connectHost('host', (stream) => {
    const body = streams.push(stream.resume()) === 1 ? Buffer.alloc(size) : Buffer.from('hi');
    stream.write(`HTTP/1.1 200 OK\r\nContent-Length: ${body.length}\r\n\r\n`);
    stream.end(body);
  });
  const stalled = await fetch(link);
  expect(await (await fetch(link)).text()).toBe('hi');
  expect(streams[0]?.writableLength).toBe(size);
  await stalled.body?.cancel();
  await vi.waitFor(() => expect(streams[0]?.destroyed).toBe(true));
});

test('a visitor who leaves frees the streams of all pipelined requests', async () => {
  const streams: Duplex[] = [];
  const { shortcode } = await connectHost('host', (stream) => streams.push(stream.resume()));
  const socket = connect(relay.port, '127.0.0.1');
  socket.write(`GET /${shortcode}/ HTTP/1.1\r\nHost: relay\r\n\r\n`.repeat(3));
  await expect.poll(() => streams.length).toBe(3);
  socket.destroy();
  await expect.poll(() => streams.map(({ destroyed }) => destroyed)).toEqual([true, true, true]);
});
