// biome-ignore lint/suspicious/noExplicitAny: the DOM typings lack Web Bluetooth
type Untyped = any;

/** Runs one step of Web Bluetooth in the compositor. Sent as source text: no outer variables. */
export async function runBluetoothStep(
  binding: string,
  step: string,
  args: Untyped,
): Promise<unknown> {
  const page: Untyped = window;
  page.bluetoothDevices ??= new Map();
  const { deviceId, serviceUUID, charUUID } = args;
  const tell = (event: string, detail: object = {}) =>
    page[binding](JSON.stringify({ event, deviceId, ...detail }));
  const toList = (view: DataView) => [
    ...new Uint8Array(view.buffer, view.byteOffset, view.byteLength),
  ];

  if (step === 'request') {
    const chosen = await page.navigator.bluetooth.requestDevice(args.options);
    chosen.ongattserverdisconnected = () => tell('disconnect');
    if (deviceId) page.bluetoothDevices.set(deviceId, chosen);
    return chosen.name ?? '';
  }
  const device = page.bluetoothDevices.get(deviceId);
  if (!device) throw new Error('The device was disconnected; request it again');
  if (step === 'connect') return void (await device.gatt.connect());
  if (step === 'release') page.bluetoothDevices.delete(deviceId);
  if (step === 'disconnect' || step === 'release') return device.gatt.disconnect();

  const service = await device.gatt.getPrimaryService(serviceUUID);
  if (step === 'getPrimaryService') return null;
  const characteristic = await service.getCharacteristic(charUUID);
  if (step === 'read') return toList(await characteristic.readValue());
  if (step === 'write') {
    const method = args.withResponse ? 'writeValueWithResponse' : 'writeValueWithoutResponse';
    return characteristic[method](new Uint8Array(args.data));
  }
  const notify = () =>
    tell('notify', { serviceUUID, charUUID, data: toList(characteristic.value) });
  characteristic.oncharacteristicvaluechanged = step === 'startNotifications' ? notify : null;
  await characteristic[step]();
  return null;
}
