import { Duplex } from 'node:stream';
import { expect, test } from 'vitest';
import { limitUnreadReplies } from './unread-replies.ts';

test('when visitors leave too many replies unread, the one who has waited longest is cut off', () => {
  const visitors = ['reads', 'waits', 'waits', 'waits'].map((habit) => {
    const write = (_chunk: Buffer, _encoding: string, done: () => void) =>
      habit === 'reads' ? done() : undefined;
    return new Duplex({ read() {}, write, highWaterMark: 100 }).on('error', () => {});
  });
  for (const visitor of visitors) {
    visitor.write(Buffer.alloc(100));
    limitUnreadReplies(visitor, 250);
  }
  expect(visitors.map(({ destroyed }) => destroyed)).toEqual([false, true, false, false]);
});
