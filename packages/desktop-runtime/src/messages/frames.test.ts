import { expect, test } from 'vitest';
import { type FrameOwner, PageFrame } from './frames.ts';

test('bytes are sent as base64, since a page takes minutes to read megabytes of numbers', async () => {
  const bytes = Buffer.alloc(3_000, 255);
  const sent: string[] = [];
  const frame = new PageFrame(
    { addFrame: () => {} } as unknown as FrameOwner,
    { url: '', isTop: true, isBridged: true },
    (text) => void sent.push(text),
    { call: async () => ({ file: { bytes } }), send: () => {} },
  );
  frame.send('news', { bytes });
  frame.receive('[1,"read",[]]');
  await expect.poll(() => sent.length).toBe(2);
  for (const text of sent)
    expect(text).toContain(`{"type":"Buffer","base64":"${'/'.repeat(4_000)}"}`);
  // Elsewhere a buffer keeps its usual form.
  expect(JSON.stringify(Buffer.of(1))).toBe('{"type":"Buffer","data":[1]}');
});

test('a listener is told that the frame has gone, also if it comes too late', async () => {
  const frame = new PageFrame(
    { addFrame: () => {}, removeFrame: () => {} } as unknown as FrameOwner,
    { url: '', isTop: true, isBridged: true },
    () => {},
    { call: () => {}, send: () => {} },
  );
  const told: string[] = [];
  frame.onGone(() => told.push('early'));
  frame.end();
  frame.onGone(() => told.push('late'));
  frame.onGone(() => told.push('removed'))();
  await Promise.resolve();
  expect(told).toEqual(['early', 'late']);
});
