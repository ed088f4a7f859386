// The test's end of the relay that `testRelayFile` opens.
import { readFileSync } from 'node:fs';
import type { Asked, SurfaceName, Surfaces } from './surfaces/native-surfaces.ts';

export type { Asked, SurfaceName, Surfaces } from './surfaces/native-surfaces.ts';

export interface DesktopRemote {
  /** For `chromium.connectOverCDP`: exposes the window pages, views and compositors. */
  address: string;
  /** Answers the next request for this surface in place of a user. */
  answer<S extends SurfaceName>(surface: S, answer: Surfaces[S]): Promise<void>;
  /** Every request for native UI so far. */
  asked(): Promise<Asked[]>;
}

export function readRelay(file: string): DesktopRemote {
  const { address } = JSON.parse(readFileSync(file, 'utf8'));
  const surfaces = `${address.replace('ws:', 'http:')}/surfaces`;
  return {
    address,
    answer: async (surface, answer) => {
      await fetch(surfaces, { method: 'POST', body: JSON.stringify({ surface, answer }) });
    },
    asked: async () => (await fetch(surfaces)).json() as Promise<Asked[]>,
  };
}
