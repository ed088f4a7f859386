// A request of the shell page and its reply from the main process, against a bare WebSocket between
// a page and a Node program. Requests are sequential.
// Part of our overhead is security: the socket lives in the bridge's isolated world, not in the
// page, and it is encrypted. Each costs about 0.02 ms.
import { openDesktop } from '../testing/desktop-driver.ts';
import type { BenchmarkResult } from './compare.ts';
import { compareRoundTrips } from './round-trips.ts';

export default async function measureIpc(): Promise<BenchmarkResult> {
  const desktop = await openDesktop();
  try {
    const request = '() => desktopAPI.getSystemTheme()';
    const trips = { desktop, pageAddress: 'kivoshell', request, answer: (text: string) => text };
    return { goal: 1.1, ...(await compareRoundTrips(trips)) };
  } finally {
    await desktop.close();
  }
}
