import { expect, test } from 'vitest';
import { auditKivoStrellPromptPolicy } from '../prompts/prompt-policy.ts';
import { isRuntimeIssuePrompt } from './prompts.ts';
import { createPlannedRunTranslator, formatSdkErrorMessage } from './texts.ts';

test.each([
  ['Reached maximum number of turns (25), locked', '应用还没准备好'],
  ['spawn EINVAL', '当前模型运行时不可用'],
  ['Error [E_LOCKED]: app a already has a running director session: old', '上一条还在收尾'],
  ['the file is unlocked', '这次没能继续'],
])('the error "%s" is shown as %s', (message, start) => {
  const shown = formatSdkErrorMessage(new Error(message), createPlannedRunTranslator('zh'));
  expect(shown).toMatch(new RegExp(`^${start}`));
});

test('the prompt policy names each broken rule once', () => {
  const prompt = 'Use at most 3 tools. DO NOT KEEP READING. At most 1 tool.';
  expect(auditKivoStrellPromptPolicy(prompt)).toMatchObject({
    ok: false,
    violations: [
      { code: 'BQ_PROMPT_TOOL_COUNT_SUPPRESSION' },
      { code: 'BQ_PROMPT_THINKING_SUPPRESSION' },
    ],
  });
});

test('a report of a problem is told from a request for a change', () => {
  const prompts = ['打 不 开', '输入之后不显示', '把标题改成蓝色', ' '];
  expect(prompts.map(isRuntimeIssuePrompt)).toEqual([true, true, false, false]);
});
