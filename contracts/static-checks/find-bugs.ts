// Node only. Finds bugs in an app's own code without running it. A false alarm costs the user a repair
// round, so what is uncertain is never reported.
import type { PackageFileMap } from '../package/files.ts';
import { collectElementIds } from './element-ids.ts';
import { loadPage, type PageManifest, type StaticFinding } from './load-page.ts';
import { findMissingElements } from './missing-elements.ts';
import { findMissingExports } from './missing-exports.ts';
import { findSqlErrors } from './sql-errors.ts';
import { findUndefinedNames } from './undefined-names.ts';
import { findUnknownMembers } from './unknown-members.ts';

export function findStaticBugs(files: PackageFileMap, manifest: PageManifest): StaticFinding[] {
  const page = loadPage(files, manifest);
  if (!page.isComplete) return [];
  const ids = collectElementIds(page);
  const findings = [
    ...findUndefinedNames(page, manifest.shared_libs, ids),
    ...findMissingExports(page),
    ...findUnknownMembers(page),
    ...findSqlErrors(page),
    ...findMissingElements(page, ids),
  ];
  findings.sort((a, b) => a.file.localeCompare(b.file) || a.line - b.line);
  // Only the first place of each.
  return Array.from(
    Map.groupBy(findings, ({ file, message }) => `${file} ${message}`).values(),
    ([first]) => first as StaticFinding,
  );
}

/** Worded like an error of the browser, which agents know how to read. */
export const describeStaticBug = ({ file, line, message, advice }: StaticFinding) =>
  `${message} at ${file}:${line}${advice ? `. ${advice}` : ''}`;
