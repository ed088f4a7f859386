// What a scripted model answers in an authoring run, and the request that starts the run.
import { randomUUID } from 'node:crypto';
import type { RunRequest } from '../contracts/authoring/run-request.ts';
import type { ModelServer, ModelTurn } from './model-server.ts';

export const MODEL_KEY = 'sk-scripted-7f3a9c1e5b2d4f60';

/** A page with one button, whose click handler is `onClick`. */
export const counterPage = (onClick = 'count.textContent = ++clicks;') => `<!doctype html>
<html lang="en">
  <head><meta charset="utf-8" /><title>Counter</title></head>
  <body>
    <h1>Counter</h1>
    <button id="add">Add one</button>
    <p id="count">0</p>
    <script>
      let clicks = 0;
      const count = document.getElementById('count');
      document.getElementById('add').addEventListener('click', () => { ${onClick} });
    </script>
  </body>
</html>
`;

/** How a user goes through the counter. */
const counterJourneys = JSON.stringify([
  {
    goal: 'count',
    steps: [
      ['press', 'Add one'],
      ['press', 'Add one'],
      ['sees', '2'],
    ],
  },
]);

/** Without it, an edit can change no file. */
export const beginChanges = { name: 'BeginChanges', input: { wish: 'Make' } };

/** The two answers of an agent that writes the entry page, a counter, and its journeys. */
export const writePage = (content: string): ModelTurn[] => [
  {
    text: '我来写页面。',
    tools: [
      { name: 'Write', input: { file_path: 'journeys.json', content: counterJourneys } },
      { name: 'Write', input: { file_path: 'index.html', content } },
    ],
  },
  { text: 'All done.' },
];

export const editPage = (old_string: string, new_string: string): ModelTurn[] => [
  {
    tools: [
      beginChanges,
      { name: 'Edit', input: { file_path: 'index.html', old_string, new_string } },
    ],
  },
  { text: 'All done.' },
];

export function runRequest(
  model: Pick<ModelServer, 'url'>,
  fields: Partial<RunRequest> & { appId: string },
): RunRequest {
  return {
    prompt: 'Make a counter',
    runId: `create-run-${randomUUID()}`,
    model: 'scripted-model',
    baseUrl: model.url,
    apiKey: MODEL_KEY,
    ...fields,
  };
}
