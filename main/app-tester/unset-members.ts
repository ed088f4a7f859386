// Reports members of records that the app reads, but never sets. The page tells which are the browser's.
import { callSource } from '@kivostrell/desktop-runtime';
import type { Finding } from '../../contracts/self-test/report.ts';
import { loadPage } from '../../contracts/static-checks/load-page.ts';
import { readCode } from '../../contracts/static-checks/read-code.ts';
import { listUnsetMembers } from '../../contracts/static-checks/unset-members.ts';
import { readServedManifest, resolveServedFolder } from '../app-content/served-folder.ts';
import type { TestedPage } from './tested-page.ts';

const MAX_FINDINGS = 3;
/** Of the replies of the desktop's own calls. */
const REPLY_MEMBERS = ['changes', 'lastInsertRowid', 'rows', 'total', 'truncated', '__error'];

export async function findUnsetMembers({ runtime }: TestedPage): Promise<Finding[]> {
  const folder = resolveServedFolder(runtime.appId);
  const { shared_libs } = readServedManifest(folder) ?? {};
  // Records of a library have members that only the library knows.
  if (Array.isArray(shared_libs) && shared_libs.length > 0) return [];
  const members = listUnsetMembers(loadPage(readCode(folder), { entry: 'index.html' }));
  if (members.length === 0) return [];
  const names = [...new Set(members.map(({ name }) => name))];
  const foreign = await runtime.page.run<string[]>(callSource(withoutBrowserNames, names));
  return foreign
    .filter((name) => !REPLY_MEMBERS.includes(name))
    .slice(0, MAX_FINDINGS)
    .map((subject) => {
      const { file, line } = members.find(({ name }) => name === subject) ?? {};
      return { kind: 'unset-member', subject, place: `${file}:${line}` };
    });
}

/** Runs in the page. */
function withoutBrowserNames(names: string[]): string[] {
  const values = Object.getOwnPropertyNames(window).map((name) => {
    try {
      return Reflect.get(window, name) as unknown;
    } catch {
      return undefined;
    }
  });
  const objects = values.flatMap((value) =>
    typeof value === 'function'
      ? [value, value.prototype as unknown]
      : typeof value === 'object'
        ? [value]
        : [],
  );
  const known = [
    ...objects.filter((one): one is object => typeof one === 'object' && one !== null),
    Intl.DateTimeFormat().resolvedOptions(),
    { usage: 0, quota: 0 },
  ];
  // Not `in`: a window also has a member for the id of each element.
  return names.filter(
    (name) =>
      !(name in document.documentElement.style) && !known.some((one) => Object.hasOwn(one, name)),
  );
}
