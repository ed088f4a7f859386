// Reads the process table. Linux only.
import { readdirSync, readFileSync } from 'node:fs';

/** A process and its descendants. */
export function listProcessTree(root: number): number[] {
  const parents = new Map(
    readdirSync('/proc')
      .filter((name) => /^\d+$/.test(name))
      .map((name) => [Number(name), readProcessNumber(Number(name), 'status', 'PPid')]),
  );
  const isBelow = (pid: number | undefined): boolean =>
    pid !== undefined && (pid === root || isBelow(parents.get(pid)));
  return [...parents.keys()].filter(isBelow);
}

/** Zero if the process has ended. */
export function readProcessNumber(pid: number, file: string, field: string): number {
  try {
    const pattern = new RegExp(`^${field}:\\s+(\\d+)`, 'm');
    return Number(pattern.exec(readFileSync(`/proc/${pid}/${file}`, 'utf8'))?.[1] ?? 0);
  } catch {
    return 0;
  }
}
