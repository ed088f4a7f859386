import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { JourneyResult } from '../journeys/result.ts';
import { acceptFindings, readAcceptedFindings } from './accepted-findings.ts';
import type { Finding } from './report.ts';
import { judgeReport, listQuestions } from './verdict.ts';

const passed: JourneyResult = { goal: 'play', durationMs: 1, errors: [], used: ['X'] };
const miss: JourneyResult['miss'] = {
  step: 2,
  stepText: '["sees","X wins"]',
  expected: 'to see "X wins"',
  page: 'X',
};
const missed: JourneyResult = { ...passed, miss };
const findings: Finding[] = [
  { kind: 'dead-button', subject: 'X' },
  { kind: 'sql', subject: 'no such table: games' },
];

test('where the journeys pass, a button without a listener may be meant, and refused SQL never', () => {
  const cases: [JourneyResult[], failures: number, misses: number, doubts: number][] = [
    [[passed], 1, 0, 1],
    [[passed, missed], 2, 1, 0],
    [[], 2, 0, 0],
  ];
  for (const [journeys, ...counts] of cases) {
    const { failures, misses, doubts } = judgeReport({ findings, journeys }, 'en');
    expect([failures, misses, doubts].map(({ length }) => length)).toEqual(counts);
  }
});

test('what an author has left as it is settles later tests, until it is gone for once', async () => {
  const container = mkdtempSync(join(tmpdir(), 'accepted-'));
  onTestFinished(() => rmSync(container, { recursive: true, force: true }));
  const judge = (findings: Finding[], journeys = [missed]) =>
    judgeReport({ findings, journeys }, 'en', readAcceptedFindings(container));
  const [deadButton = { kind: 'dead-button', subject: '' } as const] = findings;

  const accept = ({ open }: { open: string[] }, asked = open) =>
    acceptFindings(container, open, asked);

  await accept(judge([{ ...deadButton, isDoubtful: true }]));
  // Nobody was asked about the new one.
  await accept(judge([...findings, { kind: 'untried', subject: 'Y' }]), []);
  expect(judge([deadButton])).toMatchObject({ failures: [], misses: [], doubts: [] });
  expect(judge(findings).failures).toHaveLength(1);
  expect(judge([], [passed, missed])).toMatchObject({ misses: [], hasPassedAll: false });
  expect(judge([{ kind: 'untried', subject: 'Y' }]).doubts).toHaveLength(1);

  await accept(judge([], [passed]));
  expect(judge([deadButton])).toMatchObject({ failures: [expect.any(String)], doubts: [] });
});

test('a doubt is raised once, also in other words, and a miss until it is repaired', () => {
  const judge = (step: string, journeys = [passed]) => {
    const thrown = {
      kind: 'thrown',
      subject: 'x is null',
      step: { action: step, text: '' },
    } as const;
    return judgeReport({ findings: [thrown], journeys }, 'en');
  };
  const { open } = judge('a click');
  expect(listQuestions(judge('a key'))).toHaveLength(1);
  expect(listQuestions(judge('a key'), open)).toEqual([]);
  const failed = judge('a click', [missed]);
  expect(listQuestions(failed, failed.open)).toHaveLength(1);
  // A repair was demanded then, and not whether it is meant.
  expect(listQuestions(judge('a click'), failed.open)).toHaveLength(1);
});
