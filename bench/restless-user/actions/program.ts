import { once } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';
import { keepsEntries } from '../rules.ts';
import { has, type RestlessUser } from '../user.ts';

/** Whatever ends meanwhile, the user is not taken elsewhere. */
export async function wait(user: RestlessUser) {
  const before = await user.shownAppId();
  await sleep(Number(user.chance.pick('300', '1000', '5000')));
  const after = await user.shownAppId();
  if (after !== before) throw new Error(`${after} has taken the place of ${before}`);
}

export async function changeLook(user: RestlessUser) {
  await user.desktop.click(user.button('Settings'));
  const looks = ['Default', 'Light', 'Dark', 'Flat', 'Midnight', 'Glass'];
  await user.desktop.click(user.button(user.chance.pick(...looks)));
}

/** Looks into something and leaves it with Escape. */
export async function peek(user: RestlessUser) {
  const places = [
    'Share',
    'Permissions',
    'About this app',
    'Import app',
    'New group',
    'Group menu',
  ];
  if (!(await user.tryClick(user.button(user.chance.pick(...places))))) return false;
  await has(
    user.desktop.shell.getByRole('dialog').or(user.desktop.shell.getByRole('menu')).first(),
  );
  await user.desktop.press('Escape', 'Escape');
}

export async function pressShortcut({ chance, desktop }: RestlessUser) {
  const keys = ['Escape', 'Tab', 'shift+Tab', 'ctrl+k', 'ctrl+f', 'ctrl+Tab', 'F6', 'alt+Left'];
  await desktop.press(chance.pick(...keys));
}

export async function reloadShell({ desktop: { shell } }: RestlessUser) {
  await Promise.all([shell.waitForEvent('load'), shell.evaluate(() => location.reload())]);
  await shell.locator('[data-app]').first().waitFor();
}

/** As after the computer has slept. */
export async function jumpClock({ desktop }: RestlessUser) {
  desktop.program.kill('SIGUSR2');
}

export async function closeWindow(user: RestlessUser) {
  await seeEntries(user);
  const { program, closeWindow, close } = user.desktop;
  const ended = once(program, 'exit');
  await closeWindow();
  const limit = sleep(40_000, 'still open', { ref: false });
  if ((await Promise.race([ended, limit])) === 'still open') throw new Error('it stays open');
  await close({ keepsHome: true });
  await user.start();
}

export async function restart(user: RestlessUser) {
  await seeEntries(user);
  await user.quit();
  await user.start();
}

export async function killAndStart(user: RestlessUser) {
  // The app builder's chat stores what was sent within a fraction of a second.
  await sleep(500);
  await seeEntries(user);
  user.desktop.program.kill('SIGKILL');
  await user.desktop.close({ keepsHome: true });
  await user.start();
}

/** On a busy machine, the app may not have got the last keys yet. */
async function seeEntries(user: RestlessUser) {
  const problem = await keepsEntries(user);
  if (problem) throw new Error(problem);
}
