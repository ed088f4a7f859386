// A chat, a new app and its database, in the window of the Windows package.
import { once } from 'node:events';
import { join } from 'node:path';
import { findAppPage } from '../../testing/app-views.ts';
import { counterPage, writePage } from '../../testing/authoring-script.ts';
import { openDesktop } from '../../testing/desktop-driver.ts';
import { type ModelTurn, startModelServer } from '../../testing/model-server.ts';
import { routeTo, say } from '../../testing/scripted-chat.ts';
import { WAIT_TIMEOUT_MS } from '../../testing/timeouts.ts';
import { startBrowserRelay } from './browser-relay.ts';
import { toWindowsPath, type WineEnvironment } from './wine.ts';

export async function runJourney(installation: string, home: string, wine: WineEnvironment) {
  let turns: ModelTurn[] = [];
  const model = await startModelServer({
    slices: 'events',
    turns: ({ body }) => (body.tools?.length && turns.shift()) || { text: 'Noted.' },
  });
  const relay = await startBrowserRelay(wine.WINEPREFIX);
  const desktop = await openDesktop({
    home,
    launcher: join(import.meta.dirname, 'launch.sh'),
    env: {
      ...wine,
      ...routeTo(model),
      INSTALLATION: installation,
      BROWSER_RELAY_PORT: `${relay.port}`,
      KIVOSTRELL_USER_DATA_DIR: toWindowsPath(join(home, 'user-data')),
      KIVOSTRELL_TEST_RELAY: toWindowsPath(join(home, 'relay.json')),
      KIVOSTRELL_PRESETS_DIR: toWindowsPath(join(home, 'presets')),
    },
  });
  try {
    const { shell } = desktop;
    // Under Wine, an app takes several times as long to build.
    shell.setDefaultTimeout(5 * WAIT_TIMEOUT_MS);
    await say(shell, 'Remember the milk');
    await shell.getByRole('log').getByText('Noted.').waitFor();

    turns = writePage(counterPage());
    await shell.getByRole('button', { name: 'Create App', exact: true }).click();
    await shell.getByRole('textbox', { name: 'Describe your app' }).fill('Make a counter');
    await shell.keyboard.press('Enter');
    const builder = shell.locator('iframe[title="App builder chat"]:visible').contentFrame();
    await builder.getByRole('button', { name: /Create it/ }).click();
    await shell.getByRole('tab', { name: 'Branch', selected: true }).waitFor();
    const appId = (await shell.locator('[data-app][aria-current]').getAttribute('data-app')) ?? '';
    const app = await findAppPage(desktop, appId);
    await app.getByRole('button', { name: 'Add one' }).click();
    await app.getByText('1', { exact: true }).waitFor();
    const answer = await desktop.call('sqliteQuery', appId, 'SELECT 42 AS answer');
    if (!JSON.stringify(answer).includes('42')) throw new Error(JSON.stringify(answer));

    const ended = once(desktop.program, 'exit');
    await desktop.call('quit');
    await ended;
  } catch (error) {
    const folder = process.env.KIVOSTRELL_SCREENSHOTS;
    if (folder) await desktop.screenshot(join(folder, 'windows-failure.png'));
    throw error;
  } finally {
    await desktop.close();
    relay.close();
    await model.close();
  }
}
