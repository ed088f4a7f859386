import { expect, test, vi } from 'vitest';
import { EndFollower } from './end-follower.ts';

test('rows that shrink just after page load do not count as the user scrolling up', () => {
  vi.useFakeTimers({ toFake: ['performance'] });
  const box = { scrollTop: 0, scrollHeight: 6458, clientHeight: 641 };
  const follower = new EndFollower(box as HTMLElement);
  follower.jump();
  box.scrollTop -= 166;
  follower.handleScroll();
  expect(follower.isFollowing).toBe(true);
  vi.useRealTimers();
});
