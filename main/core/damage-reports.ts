// The damaged files that the user has yet to acknowledge. Many are found before the shell loads.
import type { DamagedFile } from '../../contracts/ipc/shell-window.ts';

const reports = new Map<string, DamagedFile>();
let listener: ((report: DamagedFile) => void) | undefined;

/** Replaces an earlier report on the same file. */
export function reportDamagedFile(report: DamagedFile): void {
  reports.set(report.path, report);
  listener?.(report);
}

export function onDamagedFile(next: (report: DamagedFile) => void): void {
  listener = next;
}

export const listDamagedFiles = () => [...reports.values()];

export function dismissDamagedFiles(paths: string[]): void {
  for (const path of paths) reports.delete(path);
}
