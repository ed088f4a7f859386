import { expect, onTestFinished, test } from 'vitest';
import { readFeishuConfig, writeFeishuSecret } from '../main/feishu/config.ts';
import { start } from '../main/feishu/entry.ts';
import { startImBridges } from '../src/bridge/start-im-bridges.ts';
import { openShellApi } from './shell-api.ts';

test('an older version’s bot moves into the saved config once it has a secret, and only once', async () => {
  const { storage, close } = openShellApi();
  onTestFinished(close);
  start();
  storage
    .set('feishu-app-id', 'cli_old')
    .set('feishu-domain', 'lark')
    .set('feishu-enabled', 'true');
  await startImBridges();
  expect(readFeishuConfig()).toBeNull();

  writeFeishuSecret('app-secret', 'secret');
  await startImBridges();
  storage.set('feishu-app-id', 'cli_other');
  await startImBridges();
  expect(readFeishuConfig()).toMatchObject({ appId: 'cli_old', domain: 'lark', enabled: true });
});
