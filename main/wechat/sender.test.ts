import { expect, test, vi } from 'vitest';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { writeWechatConfig } from './config.ts';
import { sendWechatText } from './sender.ts';

const sleep = vi.hoisted(() => vi.fn(async () => {}));
vi.mock('node:timers/promises', () => ({ setTimeout: sleep }));

test('an answer waits for hours without a network, but not for a service that refuses it', async () => {
  await useTemporaryUserData();
  const offline = new TypeError('fetch failed', { cause: { code: 'ENOTFOUND' } });
  const fetch = vi.spyOn(globalThis, 'fetch').mockImplementation(async () => {
    if (sleep.mock.calls.length < 200) throw offline;
    return Response.json(fetch.mock.calls.length > 201 ? { ret: -1, errmsg: 'busy' } : {});
  });
  const runtime = { baseUrl: 'http://127.0.0.1:9', botToken: 'token' };
  const send = () => sendWechatText({ runtime, to: 'owner', outlivesOutages: true }, 'Done');
  await send();
  expect(fetch).toHaveBeenCalledTimes(201);
  await expect(send()).rejects.toThrow('busy');
  expect(fetch).toHaveBeenCalledTimes(202);

  writeWechatConfig({ accountId: 'a', botId: 'b', baseUrl: runtime.baseUrl, enabled: false });
  fetch.mockReset().mockRejectedValue(offline);
  await expect(send()).rejects.toThrow('fetch failed');
  expect(fetch).toHaveBeenCalledTimes(4);
});
