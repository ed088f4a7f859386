import { dismissDamagedFiles, listDamagedFiles, onDamagedFile } from '../core/damage-reports.ts';
import { getDesktop } from '../core/desktop.ts';
import { runtimeInstancePayload } from '../core/developer-instance.ts';
import { noteStoredNames } from '../core/given-names.ts';
import { getUserDataDir } from '../core/paths.ts';
import { getShellStorage } from '../core/shell-storage.ts';
import { pushToShell } from '../ipc/push.ts';
import { handleOrReject, receive } from '../ipc/registry.ts';
import { followQuestions } from './questions.ts';
import { initializeZoom } from './shell-zoom.ts';
import { setWindowTheme } from './window-theme.ts';

export function registerShellIPC(): void {
  followQuestions();
  handleOrReject('kivostrell:zoom-init', initializeZoom);
  handleOrReject('get-system-theme', () => getDesktop().systemTheme);
  handleOrReject('user-writing:within', (ms) => getDesktop().typing.isWriting(ms));
  handleOrReject('runtime-instance:get', () => runtimeInstancePayload(getUserDataDir()));
  receive('kivostrell:set-window-theme', (_page, mode) => setWindowTheme(mode));
  receive('kivostrell:quit', () => void getDesktop().quit());
  handleOrReject('damaged-files:list', listDamagedFiles);
  handleOrReject('shell-storage:save', (changes) => {
    getShellStorage().save(changes);
    noteStoredNames(changes);
  });
  receive('damaged-files:dismiss', (_page, paths) => dismissDamagedFiles(paths));
  onDamagedFile(() => pushToShell('damaged-files:changed', listDamagedFiles()));
}
