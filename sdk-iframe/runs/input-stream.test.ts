import { expect, test } from 'vitest';
import { SdkInputStream } from './input-stream.ts';

test('the pending read of an ended query does not swallow the next prompt', async () => {
  const input = new SdkInputStream();
  const oldReader = input.openReader();
  const leftover = oldReader.next();
  const reader = input.openReader();
  input.push('repair');
  expect([await leftover, await oldReader.next()]).toMatchObject([{ done: true }, { done: true }]);
  expect((await reader.next()).value.message.content).toBe('repair');
});

test("a query's prompt comes before the remarks that were typed while it was prepared", async () => {
  const input = new SdkInputStream();
  input.pushLiveInput('and green', null);
  input.startWith('make a counter');
  const reader = input.openReader();
  const received = [await reader.next(), await reader.next()];
  expect(received.map(({ value }) => value.message.content)).toEqual([
    'make a counter',
    'and green',
  ]);
});

test('live input is acknowledged when taken, and reported when still queued at the close', async () => {
  const input = new SdkInputStream();
  const consumed: unknown[] = [];
  input.onConsume = ({ clientInputId }) => consumed.push(clientInputId);
  input.transformLiveInput = (text) => `wrapped ${text}`;
  input.awaitingUserInput = true;
  const reader = input.openReader();
  const waiting = reader.next();
  input.pushLiveInput('one', 'in-1');
  input.push('nudge');
  input.pushLiveInput('two', 'in-2');
  input.close('done');
  input.close('later');

  expect(consumed).toEqual(['in-1']);
  expect(input.droppedInputs).toMatchObject([{ clientInputId: 'in-2' }]);
  expect([input.closedReason, input.awaitingUserInput, input.push('x')]).toEqual([
    'done',
    false,
    false,
  ]);
  const received = [(await waiting).value];
  for await (const message of reader) received.push(message);
  expect(received.map(({ message }) => message.content)).toEqual(['wrapped one', 'nudge', 'two']);
});
