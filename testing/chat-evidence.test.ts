// The authoring server reads the desktop's logs, so both must agree on what an entry looks like.
import { expect, onTestFinished, test } from 'vitest';
import { callBridge } from '../contracts/cli-bridge/client.ts';
import { findDiscoveryFile } from '../contracts/cli-bridge/discovery.ts';
import { HELD_BACK } from '../contracts/review/trial-errors.ts';
import { startCliBridgeServer } from '../main/cli-bridge/entry.ts';
import { getLogFacade } from '../main/logs/services.ts';
import { fetchAppRuntimeLogsForChat } from '../sdk-iframe/routing/app-evidence.ts';
import { useTemporaryUserData } from './user-data.ts';

test('a chat answer about an app is given the errors that its page threw, but not those of a test', async () => {
  await useTemporaryUserData();
  const stop = await startCliBridgeServer();
  onTestFinished(() => void stop('will-quit'));
  const appId = 'app.local.broken';
  const message = 'renderList is not defined';
  getLogFacade().runtimeError(appId, { kind: 'js_error', message });
  getLogFacade().runtimeError(appId, { kind: 'promise_rejection', message: HELD_BACK });
  // The first request loads the bridge's handlers, which can outlast the evidence's time limit.
  await callBridge('health');
  const evidence = await fetchAppRuntimeLogsForChat(appId, findDiscoveryFile(), 'en');
  expect(evidence).toContain(`[runtime-errors] ${message}`);
  expect(evidence).not.toContain(HELD_BACK);
});
