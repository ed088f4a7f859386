import { expect, test } from 'vitest';
import { SHELL_ORIGIN } from '../../../contracts/authoring/server-routes.ts';
import { EmbedChannel } from './embed-security.ts';

function setUp() {
  const posted: unknown[][] = [];
  const parent = { postMessage: (...args: unknown[]) => posted.push(args) } as unknown as Window;
  const init = { data: { type: 'init', nonce: 'n1' }, origin: SHELL_ORIGIN, source: parent };
  return { posted, init, channel: new EmbedChannel(parent) };
}

const sibling = {} as Window;

test('only the framing window, from an allowed origin and with a nonce, opens the channel', () => {
  const { channel, init, posted } = setUp();
  for (const change of [
    { source: sibling },
    { origin: 'http://localhost.example.com' },
    { origin: 'http://127.0.0.1:80@example.com' },
    { data: { type: 'init', nonce: '' } },
    { data: null },
  ]) {
    expect(channel.acceptInitMessage({ ...init, ...change })).toBe(false);
  }
  channel.postToParent({ type: 'ready' });
  expect(posted).toEqual([]);
  expect(channel.verifyParentMessage({ ...init, data: { type: 'send' } })).toBe(false);
});

test('later messages need the same window, origin and nonce', () => {
  const { channel, init } = setUp();
  channel.acceptInitMessage(init);
  const changes = [{}, { source: sibling }, { origin: 'null' }, { data: { nonce: 'n2' } }];
  const verdicts = changes.map((change) => channel.verifyParentMessage({ ...init, ...change }));
  expect(verdicts).toEqual([true, false, false, false]);
});

test.each([
  [SHELL_ORIGIN, SHELL_ORIGIN],
  ['null', '*'],
])('a post to %s is stamped and addressed to %s', (origin, target) => {
  const { channel, init, posted } = setUp();
  channel.acceptInitMessage({ ...init, origin });
  channel.postToParent({ type: 'ready', nonce: 'forged' });
  expect(posted).toEqual([[{ type: 'ready', nonce: 'n1', sessionId: null }, target]]);
});
