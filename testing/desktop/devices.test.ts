// An app in the real desktop uses a pseudo-terminal and simulated USB, HID and Bluetooth devices.
import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openApp, writeApp } from '../app-views.ts';
import { type OpenDesktop, openDesktop } from '../desktop-driver.ts';
import { act, answerPrompts, eventsOf, RECORDING_PAGE, type Untyped } from '../device-app.ts';
import { answerMessageBox } from '../message-box.ts';

declare const navigator: Untyped;
const appId = 'app.local.bench';
let terminal: ChildProcessWithoutNullStreams;
let portFolder: string;
/** A link to the terminal: without it, the port is unplugged. */
let portName: string;
let terminalPath: string;
let desktop: OpenDesktop;
let page: Page;

beforeAll(async () => {
  // `script` holds the other end of the terminal; the test plays a device that echoes.
  // Its shell would warn of a locale that is not installed before it names the terminal.
  const env = { ...process.env, LC_ALL: 'C' };
  terminal = spawn('script', ['-qc', 'tty; exec sleep 600', '/dev/null'], { env });
  terminalPath = `${await once(terminal.stdout, 'data')}`.trim();
  terminal.stdout.pipe(terminal.stdin);
  portFolder = mkdtempSync(join(tmpdir(), 'ports-'));
  portName = join(portFolder, 'port');
  symlinkSync(terminalPath, portName);
  const simulation = new URL('../simulated-devices/register.mjs', import.meta.url);
  desktop = await openDesktop({
    env: {
      KIVOSTRELL_SERIAL_PORTS: `/dev/null:${portName}`,
      NODE_OPTIONS: `--import=${simulation}`,
    },
  });
  const capabilities = ['serial', 'usb', 'hid', 'bluetooth', 'bluetooth_write'];
  writeApp(desktop, appId, { 'index.html': RECORDING_PAGE }, { capabilities });
  page = await openApp(desktop, appId);
});
afterAll(async () => {
  await desktop?.close();
  terminal?.kill();
  if (portFolder) rmSync(portFolder, { recursive: true });
});

const requestPort = (from: Page) =>
  from.evaluate(() =>
    navigator.serial.requestPort().then(
      () => 'chosen',
      ({ name }: Error) => name,
    ),
  );

test('a serial port exchanges bytes once the user has refused the first and allowed it', async () => {
  await answerPrompts(desktop, 'deny');
  expect(await requestPort(page)).toBe('NotFoundError');
  expect(await act(page, 'device.serial.open', { deviceId: portName })).toBe('USER_DENIED');

  const chosen = requestPort(page);
  await desktop.frame.getByText(`target: serial:-:-:${portName}`).waitFor();
  if (process.env.KIVOSTRELL_SCREENSHOTS)
    await desktop.screenshot(join(process.env.KIVOSTRELL_SCREENSHOTS, 'device-prompt.png'));
  await answerMessageBox(desktop, 'Always');
  expect(await chosen).toBe('chosen');
  const echoes = await page.evaluate(async () => {
    const [port] = await navigator.serial.getPorts();
    const received: number[] = [];
    for (const bytes of [
      [0, 255, 10],
      [13, 3],
    ]) {
      await port.open({ baudRate: 9600 });
      await port.writable.getWriter().write(new Uint8Array(bytes));
      const reader = port.readable.getReader();
      const expected = received.length + bytes.length;
      while (received.length < expected) received.push(...(await reader.read()).value);
      await reader.cancel();
      await port.close();
    }
    return received;
  });
  expect(echoes).toEqual([0, 255, 10, 13, 3]);
  expect(await act(page, 'device.serial.requestPort')).toMatchObject({
    portName,
    status: 'granted',
  });
});

test('the usual read loop ends when its serial port fails', async () => {
  await page.evaluate(async () => {
    const [port] = await navigator.serial.getPorts();
    await port.open({ baudRate: 9600 });
  });
  // Closes the port behind the page's back, so that reads fail as after an unplugging.
  await act(page, 'device.serial.forget', { deviceId: portName });
  await answerPrompts(desktop, 'always');
  const outcome = await page.evaluate(async () => {
    const port = await navigator.serial.requestPort();
    let count = 0;
    while (port.readable && count < 5) {
      const reader = port.readable.getReader();
      await reader.read().catch(() => count++);
      reader.releaseLock();
    }
    await port.close();
    await port.open({ baudRate: 9600 });
    const isReadableAgain = port.readable !== null;
    await port.close();
    return { failedReads: count, isReadableAgain };
  });
  expect(outcome).toEqual({ failedReads: 1, isReadableAgain: true });
});

test('an app loses an open device at once when the user withdraws "Always"', async () => {
  await page.evaluate(async () => {
    const [port] = await navigator.serial.getPorts();
    await port.open({ baudRate: 9600 });
  });
  await desktop.call('appPermissionsWithdraw', appId, `serial:-:-:${portName}`);
  await expect.poll(() => page.evaluate('navigator.serial.getPorts()')).toEqual([]);
  await answerPrompts(desktop, 'deny', 'always');
  expect(await requestPort(page)).toBe('NotFoundError');
  expect(await requestPort(page)).toBe('chosen');
});

test('a page that uses a port may ask for another, and hears of unplugging and return', async () => {
  await page.evaluate(async () => {
    const port = await navigator.serial.requestPort();
    await port.open({ baudRate: 9600 });
    const events: string[] = [];
    Object.assign(window, { port, events });
    for (const type of ['connect', 'disconnect']) {
      navigator.serial.addEventListener(type, ({ target }: Event) => {
        events.push(`${type} ${target === port} ${port.opened}`);
      });
    }
    port.readable
      .getReader()
      .read()
      .catch(() => {});
  });
  await answerPrompts(desktop, 'deny');
  expect(await requestPort(page)).toBe('NotFoundError');

  rmSync(portName);
  await expect.poll(() => page.evaluate('events')).toEqual(['disconnect true false']);
  symlinkSync(terminalPath, portName);
  await expect.poll(() => page.evaluate('events')).toContain('connect true false');
  expect(await requestPort(page)).toBe('chosen');
  await page.evaluate('port.open({ baudRate: 9600 }).then(() => port.close())');
});

test('"Once" opens a USB and a HID device, but no protected one', async () => {
  await desktop.shell.evaluate("localStorage['kivostrell-locale'] = 'zh'");
  await answerPrompts(desktop, 'once', 'once');
  const outcome = await page.evaluate(async () => {
    const board = await navigator.usb.requestDevice({ filters: [{ vendorId: 0x2341 }] });
    await board.open();
    await board.claimInterface(0);
    await board.transferOut(1, new Uint8Array([1, 2, 3]).buffer);
    const { data } = await board.transferIn(1, 64);
    const storage = await board.claimInterface(1).catch(({ message }: Error) => message);
    const [pad] = await navigator.hid.requestDevice({ filters: [] });
    await pad.open();
    const report = new Promise<Untyped>((resolve) => pad.addEventListener('inputreport', resolve));
    await pad.sendReport(0, new Uint8Array([7, 8]));
    return [data.getUint8(0), storage, pad.productName, (await report).data.getUint8(0)];
  });
  expect(outcome).toEqual([3, expect.stringContaining('protected'), 'Pad', 8]);
  // A device without a serial number is never offered "Always".
  expect((await desktop.asked()).at(-2)?.options).toMatchObject({
    message: '授权 USB 设备访问',
    detail: expect.stringContaining(`应用「${appId}」请求访问 USB 设备：\n\nBoard\n`),
    buttons: ['仅此一次 (Once)', '本会话 (Session)', '拒绝 (Deny)'],
  });
  await desktop.shell.evaluate("delete localStorage['kivostrell-locale']");
  expect(await act(page, 'device.usb.list')).toMatchObject([
    { target: 'usb:2341:0043:-:0', status: 'seen' },
  ]);
});

test('a Bluetooth characteristic is read and written', async () => {
  const browser = await desktop.shell.context().browser()?.newBrowserCDPSession();
  const emulate = (method: string, params: object): Promise<Untyped> =>
    (browser as Untyped).send(`BluetoothEmulation.${method}`, params);
  const uuid = (short: string) => `0000${short}-0000-1000-8000-00805f9b34fb`;
  const [address, serviceUUID, charUUID] = ['09:09:09:09:09:09', uuid('180d'), uuid('2a39')];
  await emulate('enable', { state: 'powered-on', leSupported: true });
  await emulate('simulatePreconnectedPeripheral', {
    address,
    name: 'Pulse',
    manufacturerData: [],
    knownServiceUuids: [serviceUUID],
  });
  const { serviceId } = await emulate('addService', { address, serviceUuid: serviceUUID });
  await emulate('addCharacteristic', {
    serviceId,
    characteristicUuid: charUUID,
    properties: { read: true, write: true },
  });
  const written: string[] = [];
  browser?.on('BluetoothEmulation.gattOperationReceived', ({ type }) =>
    emulate('simulateGATTOperationResponse', { address, type, code: 0 }),
  );
  browser?.on(
    'BluetoothEmulation.characteristicOperationReceived',
    ({ characteristicId, type, data }) => {
      if (data) written.push(data);
      const value = type === 'read' && { data: btoa('H') };
      void emulate('simulateCharacteristicOperationResponse', {
        characteristicId,
        type,
        code: 0,
        ...value,
      });
    },
  );

  const filters = [{ services: [serviceUUID] }];
  await answerPrompts(desktop, 'deny', 'session');
  expect(await act(page, 'device.bluetooth.requestDevice', { filters })).toBe('USER_DENIED');
  const device = await act(page, 'device.bluetooth.requestDevice', { filters });
  expect(device).toMatchObject({ name: 'Pulse' });
  const target = { deviceId: device.deviceId, serviceUUID, charUUID };
  expect(await act(page, 'device.bluetooth.connect', target)).toEqual({ connected: true });
  expect(await act(page, 'device.bluetooth.gatt.read', target)).toEqual({ data: [72] });
  await act(page, 'device.bluetooth.gatt.write', { ...target, data: [1, 2, 3] });
  expect(written).toEqual(['AQID']);
  await act(page, 'device.bluetooth.disconnect', target);
  await expect.poll(() => eventsOf(page, 'bluetooth:disconnect')).toHaveLength(1);
});

test("an app without the capability gets no chooser, and closing ends the session's grants and prompts", async () => {
  writeApp(desktop, 'app.local.bare', { 'index.html': '' }, { capabilities: [] });
  expect(await requestPort(await openApp(desktop, 'app.local.bare'))).toBe('SecurityError');
  await act(page, 'device.hid.forget', { deviceId: 'pad' });
  void act(page, 'device.hid.choose').catch(() => {});
  const prompt = desktop.frame.getByText('target: hid:');
  await prompt.waitFor();
  await desktop.call('appViewDestroy', appId);
  await prompt.waitFor({ state: 'detached' });
  const readGrants = () =>
    JSON.parse(readFileSync(join(desktop.userData, 'device-grants.json'), 'utf8')).payload;
  await expect.poll(readGrants).toMatchObject([{ appId, mode: 'always' }]);
  // "Reset defaults" is the way to withdraw that one.
  await desktop.call('appPermissionsReset', appId);
  expect(readGrants()).toEqual([]);
});

test('the settings open the panel of paired phones, which cannot pair yet', async () => {
  const { shell } = desktop;
  await desktop.call('appViewDestroy', 'app.local.bare');
  await shell.getByRole('button', { name: 'Settings' }).click();
  await shell.getByRole('button', { name: 'Mobile devices' }).click();
  const panel = shell.getByRole('dialog', { name: 'Mobile devices' });
  await panel.getByText('No phone is paired yet').waitFor();
  await panel.getByRole('tab', { name: 'Add a device' }).click();
  await panel.getByText('Mobile device pairing is not available yet').waitFor();
  if (process.env.KIVOSTRELL_SCREENSHOTS)
    await desktop.screenshot(join(process.env.KIVOSTRELL_SCREENSHOTS, 'mobile-panel.png'));
  await shell.keyboard.press('Escape');
  await panel.waitFor({ state: 'detached' });
});
