// A reply waits in memory until its visitor has read it. Many connections that ask and never read
// would otherwise use up the computer's memory.
import type { Duplex } from 'node:stream';

/** Of all visitors together. */
const MAX_UNREAD_BYTES = 256 * 1024 * 1024;

/** The streams that have not taken their last reply, the longest waiting first. */
const waiting = new Set<Duplex>();

/** Call it after a reply. If too much is unread, it cuts off those who have waited longest. */
export function limitUnreadReplies(stream: Duplex, maxBytes = MAX_UNREAD_BYTES): void {
  if (!stream.writableNeedDrain) return;
  waiting.add(stream);
  let unreadBytes = 0;
  for (const one of waiting) {
    if (one.writableNeedDrain) unreadBytes += one.writableLength;
    else waiting.delete(one);
  }
  for (const one of waiting) {
    if (unreadBytes <= maxBytes) return;
    unreadBytes -= one.writableLength;
    waiting.delete(one);
    one.destroy(new Error('rpc-dispatch: unread replies'));
  }
}

/** Call it when the stream has closed. */
export const forgetReplies = (stream: Duplex) => void waiting.delete(stream);
