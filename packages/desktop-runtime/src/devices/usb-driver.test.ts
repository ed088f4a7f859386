import { afterEach, expect, test, vi } from 'vitest';
import { usbDriver } from './usb-driver.ts';

const device = vi.hoisted(() => ({
  ...{ bus: '1', address: 4, open: async () => {}, close: async () => {} },
  nativeTransferIn: async (_endpoint: number, _timeoutMs: number): Promise<Uint8Array> =>
    Buffer.of(),
}));
vi.mock('usb', () => ({
  WebUSB: class {
    getDevices = async () => [device];
  },
}));

afterEach(() => void vi.useRealTimers());

test('a read waits for an idle device until that is closed or fails', async () => {
  vi.useFakeTimers();
  const fail = () => Promise.reject(new Error('transfer was cancelled'));
  const expire = (_endpoint: number, timeoutMs: number) =>
    new Promise((resolve) => setTimeout(resolve, timeoutMs)).then(fail);
  const transfer = vi.spyOn(device, 'nativeTransferIn').mockImplementation(expire);
  const open = await usbDriver.open('1-4', {});
  const read = () => open.methods.transferIn?.(1, 64) as Promise<unknown>;

  const received = read();
  await vi.advanceTimersByTimeAsync(300_000);
  transfer.mockResolvedValueOnce(Buffer.of(7));
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await received).toEqual({ status: 'ok', data: Buffer.of(7) });

  transfer.mockImplementationOnce(fail);
  await expect(read()).rejects.toThrow('cancelled');
  const ended = expect(read()).rejects.toThrow('cancelled');
  await open.close();
  await vi.advanceTimersByTimeAsync(60_000);
  await ended;
});
