import { describeJourneyFormat } from '../../../../contracts/journeys/format.ts';
import { JOURNEYS_FILE } from '../../../../contracts/journeys/journeys.ts';
import { describeMiss, type JourneyResult } from '../../../../contracts/journeys/result.ts';
import { CliError } from '../cli-error.ts';
import type { Run } from '../command-table.ts';
import { callDesktop, notInstalled } from '../desktop.ts';
import { readInputFile } from '../read-input-file.ts';
import { findTargetApp } from '../target-app.ts';
import { paint, toOneLine } from '../terminal.ts';

export const journeys: Run = async (args) => {
  if (args.has('--format')) return { data: describeJourneyFormat(), text: describeJourneyFormat() };
  const appId = findTargetApp(args);
  if (!(await callDesktop('appInfo', { appId })).installed) throw notInstalled(appId);
  const file = args.text('--file');
  const text = file === undefined ? undefined : String(await readInputFile(file));
  const { results } = await callDesktop('journeys', { appId, input: { journeys: text } });
  if (results.length === 0) {
    const advice = `Write ${JOURNEYS_FILE}, or name another file with --file.`;
    throw new CliError('E_NO_JOURNEYS', `${appId} has no journeys. ${advice}`);
  }
  const misses = results.map((result) => describeMiss(result, 'en')).filter(Boolean);
  if (misses.length > 0) throw new CliError('E_JOURNEY_MISSED', misses.join(' '), { results });
  return { data: { appId, results }, text: results.map(describeSuccess).join('\n') };
};

function describeSuccess({ goal, durationMs, errors }: JourneyResult): string {
  const seconds = (durationMs / 1_000).toFixed(1);
  const line = `${paint('green', 'Works:')} ${toOneLine(goal)} (${seconds} s)`;
  const warnings = errors.map((error) => `${paint('yellow', 'Warning:')} ${toOneLine(error)}`);
  return [line, ...warnings].join('\n');
}
