import { mkdirSync, mkdtempSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, test } from 'vitest';
import { buildInstallRepairGoal } from '../orchestrator/repair-goal.ts';
import {
  buildClientChoicePrompt,
  buildClientCreatePrompt,
  buildClientFollowUpPrompt,
  buildClientRepairPrompt,
} from './create-app-standard.ts';
import {
  buildAttachmentNote,
  collectLocalReferences,
  getAdditionalDirectories,
} from './local-references.ts';
import { extractSourceReferenceHints } from './source-references.ts';
import { buildReapplyGoal } from './unfinished-work.ts';

test('a create prompt names its target, its references and a safely quoted prepare command', () => {
  const prompt = '参考 https://github.com/acme/clock.git做一个时钟';
  const text = buildClientCreatePrompt({ appId: 'APP-G303', runId: "it's", prompt });
  expect(text).toContain('- The Desktop target app id is APP-G303. It is authoritative.');
  expect(text).toContain(
    `create prepare --app-id "$KIVOSTRELL_TARGET_APP_ID" --dir . --events --run-id 'it'\\''s'\n`,
  );
  expect(text).toContain('- Detected Git/repo references: acme/clock\n');
  expect(text.endsWith(`User request:\n${prompt}`)).toBe(true);
  expect(text).not.toMatch(/\{\{APP_ID|deliver --op|at most \d+ tools?|one-turn|do not keep/i);
});

test('the other prompts follow the kind of turn', () => {
  const transcriptContext = [
    { role: 'user', text: '做一个时钟' },
    { role: 'system', text: 'hidden' },
  ];
  const wrapped = '【用户选择等待约束】先别动\n用户原话：给我选颜色';
  const choice = buildClientChoicePrompt({ prompt: wrapped, transcriptContext });
  expect(choice).toMatch(/User: 做一个时钟\n用户原话：给我选颜色$/);
  expect(choice).not.toMatch(/\n\n|DIRECTOR/);

  const resumed = { prompt: '继续', installedAppReference: {}, existingAppOverride: false };
  expect(buildClientFollowUpPrompt(resumed)).toMatch(/CREATE RESUME WORKFLOW.*恢复上文原始需求/s);
  expect(buildClientFollowUpPrompt(resumed)).not.toContain('User follow-up:');
  const edit = buildClientFollowUpPrompt({
    prompt: 'blue',
    existingAppOverride: true,
    locale: 'en',
  });
  expect(edit).toMatch(/written in English.*edit prepare.*User follow-up:\nblue$/s);

  const repair = buildClientRepairPrompt({
    finalRuntimeEvidenceRepair: true,
    missingGates: ['host_ready'],
    debugEvidence: { ok: false },
  });
  expect(repair).toMatch(/FINAL RUNTIME REPAIR WORKFLOW.*gates: host_ready\n.*\[\].*"ok": false/s);
  expect(repair).not.toContain('--events');
});

test('what an English user asks for is wrapped in English', () => {
  const options = { prompt: 'A clock', locale: 'en', installedAppReference: {} } as const;
  const goals = [
    buildClientCreatePrompt(options),
    buildClientChoicePrompt(options),
    buildClientFollowUpPrompt({ ...options, prompt: 'continue' }),
    buildClientRepairPrompt(options),
    buildAttachmentNote([{ path: '/a.png', type: 'file', size: 1 }], '/', 'en'),
    buildInstallRepairGoal('TypeError: x is null', 'en'),
    buildReapplyGoal('Blue', '/old', 'en'),
  ];
  // The words that are never shown include some Chinese ones.
  const texts = goals.map((goal) => goal.replace(/^6\. Never show the user these words:.*$/m, ''));
  for (const text of texts) expect(text).not.toMatch(/\p{Script=Han}/u);
});

test('source hints end at Chinese text, and a pair of names needs a word for repository', () => {
  const cases: [string, string[]][] = [
    [
      '看(https://a.example/x)。和https://b.example的',
      ['https://a.example/x', 'https://b.example'],
    ],
    ['either/or', []],
    ['这个开源项目 acme/clock', ['acme/clock']],
  ];
  for (const [prompt, hints] of cases)
    expect(extractSourceReferenceHints(prompt, [])).toEqual(hints);
});

test('local references exist, are files or folders, and count once', () => {
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'refs-')));
  const [folder, file] = [join(root, 'photos (2)'), join(root, 'a b.txt')];
  mkdirSync(folder);
  writeFileSync(file, 'abc');
  symlinkSync(file, join(root, 'link'));
  const references = collectLocalReferences({
    localPaths: [folder, '/dev/null', 'relative', join(root, 'missing')],
    prompt: `看 “${pathToFileURL(file)}” 和 ${pathToFileURL(root)}/link。`,
  });
  expect(references).toEqual([
    { path: folder, type: 'directory', size: null },
    { path: file, type: 'file', size: 3 },
  ]);
  expect(getAdditionalDirectories(join(root, 'missing'), references)).toEqual([folder, root]);
  const quoting = { prompt: `<p>"${file}"</p>`, ignoresPromptPaths: true, localPaths: [folder] };
  expect(collectLocalReferences(quoting)).toMatchObject([{ path: folder }]);

  // Chinese has no space after a comma.
  const sentence = `背景换成 ${root}/link，大一点`;
  expect(collectLocalReferences({ prompt: sentence })).toMatchObject([{ path: file }]);

  const localPaths = Array.from({ length: 20 }, (_, index) => join(root, `${index}.txt`));
  for (const path of localPaths) writeFileSync(path, '');
  expect(collectLocalReferences({ localPaths, prompt: '' })).toHaveLength(20);
});
