// Programs change apps without the file broker. The run acquires the apps that a command names, so
// that their changes are rolled back with it.
import { onlyReads } from '@kivostrell/kivoagent/tools/command-rules/command-policy';
import { listAppIds } from '../../app-home/app-paths.ts';
import { describeLeftData, listDeletedApps } from '../../app-index/tombstones.ts';
import { runOpContext } from '../runs/run-scope.ts';

/** `apps` as a whole folder, or with a pattern behind it. */
const allApps = /(^|[\s"'=/\\])apps([/\\]?(["'\s;|&)]|$)|[/\\][*?[{$])/m;

/** Whether the text has the folder of this very app, not that of "notes-2" for "notes". */
const names = (place: string, appId: string) =>
  new RegExp(`apps[/\\\\]${RegExp.escape(appId)}(?![\\w-]|\\.\\w)`).test(place);

/** Throws if the run may not change one of the apps now. */
export async function acquireNamedApps(line: string, workdir = ''): Promise<void> {
  const work = runOpContext.getStore()?.work;
  if (!work || onlyReads(line)) return;
  const place = `${workdir}\n${line}`.toLowerCase();
  const deleted = listDeletedApps().find(({ appId }) => names(place, appId.toLowerCase()));
  if (deleted) throw new Error(describeLeftData(deleted.appId));
  const appIds = await listAppIds();
  const named = appIds.filter((appId) => place.includes(appId.toLowerCase()));
  for (const appId of named) {
    if (!(await work.take(appId))) throw new Error('The run was stopped.');
  }
  if (named.length === 0 && allApps.test(place)) await work.takeFree(appIds);
}
