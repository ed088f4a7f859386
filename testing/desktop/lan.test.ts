// Apps in the real desktop use a LAN that exists only for this test.
import { randomBytes } from 'node:crypto';
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { connect, createServer } from 'node:net';
import createMdns from 'multicast-dns';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { WebSocket } from 'ws';
import { openApp, writeApp } from '../app-views.ts';
import { type OpenDesktop, openDesktop } from '../desktop-driver.ts';
import { act, answerPrompts, eventsOf, RECORDING_PAGE } from '../device-app.ts';
import { describeOnPrivateLan, LAN_ADDRESS as host } from '../network-namespace.ts';

describeOnPrivateLan(import.meta.filename, 'an app on the local network', () => {
  const appId = 'app.local.lan';
  let desktop: OpenDesktop;
  let page: Page;

  beforeAll(async () => {
    desktop = await openDesktop({ env: { KIVOSTRELL_LAN_INTERFACE: host } });
    const capabilities = ['lan_discover', 'lan_socket', 'lan_listen', 'webrtc_lan'];
    writeApp(
      desktop,
      appId,
      { 'index.html': RECORDING_PAGE },
      { capabilities, listen_ports: [[8080, 8081]] },
    );
    page = await openApp(desktop, appId);
  });
  afterAll(() => desktop?.close());

  test('finds services over mDNS and SSDP', async () => {
    const mdns = createMdns({ interface: host, bind: '0.0.0.0' });
    onTestFinished(() => void mdns.destroy());
    const name = 'Lamp._http._tcp.local';
    mdns.on('query', () =>
      mdns.respond([
        { type: 'PTR', name: '_http._tcp.local', ttl: 60, data: name },
        { type: 'SRV', name, ttl: 60, data: { port: 8123, target: 'lamp.local' } },
      ]),
    );
    await answerPrompts(desktop, 'session', 'once');
    const handle = await act(page, 'net.mdns.browse', { type: '_http._tcp' });
    await expect
      .poll(() => act(page, 'net.mdns.snapshot', handle))
      .toMatchObject([{ name: 'Lamp', port: 8123 }]);

    const upnp = createSocket('udp4').on('message', (_, { address, port }) =>
      upnp.send(
        'HTTP/1.1 200 OK\r\nLocation: http://tv/\r\nUSN: tv\r\nST: all\r\n\r\n',
        port,
        address,
      ),
    );
    onTestFinished(() => void upnp.close());
    await once(upnp.bind(1900), 'listening');
    upnp.addMembership('239.255.255.250', host);
    const search = await act(page, 'net.ssdp.discoverAll');
    expect(await act(page, 'net.ssdp.result', search)).toMatchObject([{ location: 'http://tv/' }]);
  });

  test('receives 5 MB over TCP without a gap, and exchanges datagrams', async () => {
    const sent = randomBytes(5_000_000);
    const server = createServer((socket) => socket.end(sent)).listen(7000);
    const echo = createSocket('udp4').on('message', (bytes, from) =>
      echo.send(bytes, from.port, from.address),
    );
    await once(echo.bind(7000, host), 'listening');
    onTestFinished(() => void [server.close(), echo.close()]);
    await answerPrompts(desktop, 'once', 'once');
    const tcp = await act(page, 'net.tcp.connect', { host, port: 7000 });
    const chunks: Buffer[] = [];
    for (let isAlive = true; isAlive; ) {
      isAlive = await act(page, 'net.tcp.isAlive', tcp);
      for (const { data } of await act(page, 'net.tcp.drain', tcp))
        chunks.push(Buffer.from(data, 'base64'));
    }
    expect(Buffer.concat(chunks).equals(sent)).toBe(true);
    expect(await act(page, 'net.tcp.send', { ...tcp, data: 'AA' })).toBe('SOCKET_CLOSED');

    const udp = await act(page, 'net.udp.createSocket');
    expect(await act(page, 'net.udp.send', { ...udp, host, port: 7000, data: [1, 2, 3] })).toBe(3);
    await expect.poll(() => act(page, 'net.udp.drain', udp)).toMatchObject([{ msg: 'AQID' }]);
    for (const outside of ['localhost', '192.168.77.255']) {
      expect(await act(page, 'net.udp.send', { ...udp, host: outside, port: 1, data: '' })).toBe(
        'CAPABILITY_MISSING',
      );
    }
  });

  test('pairs two WebRTC sessions, and holds data back until the PIN', async () => {
    await answerPrompts(desktop, 'session', 'once');
    const pairing = { transport: 'mdns', peer: 'den' };
    const offer = await act(page, 'rtc.session.create', { mode: 'offer', ...pairing });
    // A stranger's line that is no description must not use up the offer.
    const stranger = connect(offer.signalingPort, host);
    stranger.resume().write('null\n');
    await once(stranger, 'close');
    const answer = await act(page, 'rtc.session.create', { mode: 'answer', ...pairing });
    expect(await act(page, 'rtc.dataChannel.open', { ...offer, label: 'chat' })).toBe(
      'PIN_REQUIRED',
    );
    await act(page, 'rtc.session.verifyPin', offer);
    await expect
      .poll(() => act(page, 'rtc.session.list'))
      .toMatchObject([{ state: 'connected' }, { state: 'pairing' }]);
    const channel = await act(page, 'rtc.dataChannel.open', { ...offer, label: 'chat' });
    const data = randomBytes(150_000).toString('base64');
    await expect
      .poll(() => act(page, 'rtc.dataChannel.send', { ...channel, data }))
      .toEqual({ queued: 150_000, chunks: 3 });
    expect(await act(page, 'rtc.session.verifyPin', { ...answer, pin: 'x' })).toBe('PIN_WRONG');
    expect(await act(page, 'rtc.session.drain', answer)).not.toContainEqual(
      expect.objectContaining({ event: 'rtc:message' }),
    );
    await act(page, 'rtc.session.verifyPin', answer);
    const received = async () =>
      (await eventsOf(page, 'rtc:message')).map((one) => one.data).join('');
    await expect.poll(async () => (await received()) === data).toBe(true);
  });

  test('accepts a WebSocket peer from the LAN until its view closes', async () => {
    expect(await act(page, 'ws.listen', { port: 8082 })).toBe('PERMISSION_DENIED');
    await answerPrompts(desktop, 'once');
    await page.evaluate(`kivostrell.ws.listen({ port: 8080 }).then((server) =>
      server.onConnection((peer) => peer.onMessage((text) => peer.send({ got: text }))))`);
    expect((await once(new WebSocket('ws://127.0.0.1:8080'), 'close'))[0]).toBe(1008);
    const peer = new WebSocket(`ws://${host}:8080`);
    await once(peer, 'open');
    peer.send('hi');
    expect(`${(await once(peer, 'message'))[0]}`).toBe('{"got":"hi"}');
    const closed = once(peer, 'close');
    await desktop.call('appViewDestroy', appId);
    expect((await closed)[0]).toBe(1001);
  });

  test('quits cleanly with a session open', async () => {
    await answerPrompts(desktop, 'once');
    const offer = { mode: 'offer', transport: 'mdns' };
    expect(await act(await openApp(desktop, appId), 'rtc.session.create', offer)).toHaveProperty(
      'pin',
    );
    expect(await desktop.close()).toBe(0);
  });
});
