import { expect, onTestFinished, test, vi } from 'vitest';
import type { A2ADelegateHandler, EngineOptions, ToolRouterContext } from '../interface.ts';
import { delegateTools } from './external.ts';
import type { ToolCall } from './tool.ts';

test('a delegation ends after three silent minutes, and the agent learns that it may go on', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const a2aDelegateHandler: A2ADelegateHandler = {
    listTargets: () => [{ appId: 'notes', appName: 'Notes' }],
    delegate: ({ signal }) =>
      new Promise((resolve) => {
        signal.addEventListener('abort', () => resolve({ error: 'Timed out.' }));
      }),
  };
  const [tool] = await delegateTools(
    { a2aDelegateHandler } as EngineOptions,
    {} as ToolRouterContext,
  );
  const call = { signal: new AbortController().signal } as ToolCall;
  const answer = tool?.run({ app_id: 'notes', request: 'Add milk' }, call);
  await vi.advanceTimersByTimeAsync(180_000);
  expect(await answer).toMatchObject({
    isError: true,
    content: expect.stringMatching(/^Timed out\. .*Do not send the request again/),
  });
});
