import { createDefaultTools } from '@kivostrell/kivoagent';
import { expect, test } from 'vitest';
import { labelOfTool } from './tool-label.ts';

test('a tool is named by what the agent does with it, and an app’s own tool in plain words', () => {
  const names = [
    'write_file',
    'app_db_query',
    'notes__add_entry',
    'mail__send_file',
    'constructor',
  ];
  expect(names.map((name) => labelOfTool(name, 'en'))).toEqual([
    '✏️ Writing file',
    '📦 Looking into the app',
    'Add entry',
    'Send file',
    'Constructor',
  ]);
});

test('each tool of the agent has a name in Chinese', () => {
  const labels = createDefaultTools().map(({ name }) => labelOfTool(name, 'zh'));
  expect(labels.filter((label) => !/\p{Script=Han}/u.test(label))).toEqual([]);
});
