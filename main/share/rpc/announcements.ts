// What the host tells visitors' pages unasked.
import type { Duplex } from 'node:stream';
import { APP_COPY_KEY, APP_STATE_KEY, type RpcResponse } from '../../../contracts/share/rpc.ts';
import type { ActiveShare } from '../active-share.ts';
import { identifySharedCopy } from '../shared-app.ts';

/** After a merge, the open pages reload themselves. */
export function announceNewCopy(share: ActiveShare): void {
  const copy = identifySharedCopy(share.appId);
  // A merge takes the old copy away first.
  if (copy === undefined || share.copies.at(-1) === copy) return;
  share.copies.push(copy);
  for (const visitor of share.visitors) tellLatestCopy(visitor, share);
}

export function tellLatestCopy(visitor: Duplex, { copies }: ActiveShare): void {
  visitor.write(toLine({ id: APP_COPY_KEY, result: copies.length }));
}

/** One who has yet to read earlier replies would pile up notices, and compares states at the next save. */
export function announceSavedState({ visitors }: ActiveShare, saver: Duplex): void {
  for (const visitor of visitors) {
    if (visitor === saver || visitor.writableNeedDrain) continue;
    visitor.write(toLine({ id: APP_STATE_KEY }));
  }
}

export function toLine({ id, result = null, error = null }: Partial<RpcResponse> & { id: string }) {
  const share_mode_violation = error?.code === 'READONLY_VIOLATION';
  const response: RpcResponse = { id, result, error, share_mode_violation };
  return `${JSON.stringify(response)}\n`;
}
