// `desktopAPI`, the object through which our pages reach the main process: all families' rows.
import * as families from './families.ts';
import type { Calls, Pushes, Sends } from './index.ts';
import type { DesktopApiTable, DesktopApiValues } from './rows.ts';

export const desktopApiTable = mergeTables(Object.values(families));

/** A page may run outside the desktop or beside an older bridge, so every member may be missing. */
export type DesktopApi = ApiOf<Intersection<(typeof families)[keyof typeof families]>>;

function mergeTables(tables: DesktopApiTable[]): DesktopApiTable {
  const merged: Record<string, DesktopApiTable[string]> = {};
  for (const [name, row] of tables.flatMap((table) => Object.entries(table))) {
    if (Object.hasOwn(merged, name)) throw new Error(`DUPLICATE_MEMBER: desktopAPI.${name}`);
    merged[name] = row;
  }
  return merged;
}

/** Turns `A | B` into `A & B`. */
type Intersection<U> = (U extends unknown ? (value: U) => void : never) extends (
  value: infer I,
) => void
  ? I
  : never;

type ApiOf<T> = { readonly [M in keyof T]?: MemberOf<T[M]> };
type MemberOf<R> = R extends { kind: 'call' | 'switch-mode'; channel: infer C extends keyof Calls }
  ? (...args: Parameters<Calls[C]>) => Promise<Awaited<ReturnType<Calls[C]>>>
  : R extends { kind: 'send'; channel: infer C extends keyof Sends }
    ? (...args: Parameters<Sends[C]>) => void
    : R extends { kind: 'on'; channel: infer C extends keyof Pushes }
      ? (listener: (payload: Pushes[C]) => void) => () => void
      : R extends { kind: 'value'; name: infer N extends keyof DesktopApiValues }
        ? DesktopApiValues[N]
        : ApiOf<R>;
