import { expect, test, vi } from 'vitest';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { writeWechatConfig } from './config.ts';
import { sendWechatText } from './sender.ts';

const sleep = vi.hoisted(() => vi.fn(async () => {}));
vi.mock('node:timers/promises', () => ({ setTimeout: sleep }));

test('an answer waits for hours while the network or the service is down, and is tried four times if the service refuses it', async () => {
  await useTemporaryUserData();
  const offline = new TypeError('fetch failed', { cause: { code: 'ENOTFOUND' } });
  const fetch = vi.spyOn(globalThis, 'fetch').mockImplementation(async () => {
    if (sleep.mock.calls.length < 150) throw offline;
    if (sleep.mock.calls.length < 200) return new Response('', { status: 503 });
    const isBusy = [202, 203, 205, 206, 207, 208].includes(fetch.mock.calls.length);
    return Response.json(isBusy ? { ret: -1, errmsg: 'busy' } : {});
  });
  const runtime = { baseUrl: 'http://127.0.0.1:9', botToken: 'token' };
  const send = () => sendWechatText({ runtime, to: 'owner', outlivesOutages: true }, 'Done');
  await send();
  expect(fetch).toHaveBeenCalledTimes(201);
  await send();
  expect(fetch).toHaveBeenCalledTimes(204);
  await expect(send()).rejects.toThrow('busy');
  expect(fetch).toHaveBeenCalledTimes(208);

  fetch.mockClear();
  fetch.mockRejectedValueOnce(new DOMException('The operation was aborted', 'TimeoutError'));
  fetch
    .mockResolvedValueOnce(new Response('', { status: 502 }))
    .mockResolvedValue(Response.json({}));
  await send();
  const ids = fetch.mock.calls.map(([, init]) => JSON.parse(`${init?.body}`).msg.client_id);
  expect([ids.length, new Set(ids).size], 'the same message again').toEqual([3, 1]);

  writeWechatConfig({ accountId: 'a', botId: 'b', baseUrl: runtime.baseUrl, enabled: false });
  fetch.mockReset().mockRejectedValue(offline);
  await expect(send()).rejects.toThrow('fetch failed');
  expect(fetch).toHaveBeenCalledTimes(4);
});
