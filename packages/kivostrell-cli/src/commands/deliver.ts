import type { Run } from '../command-table.ts';
import { paint, toOneLine } from '../terminal.ts';
import { deliverWorkspace } from '../workflow/delivery.ts';
import { withDirectorLock } from '../workflow/director-lock.ts';
import { WorkflowRun } from '../workflow/run.ts';

const MAX_PRINTED_WARNINGS = 10;

export const deliver: Run = async (args) => {
  const options = {
    op: args.choice('--op', ['create', 'update']),
    isDryRun: args.has('--dry-run'),
    focus: !args.has('--no-open'),
  };
  const run = new WorkflowRun(args);
  const data = await withDirectorLock(run, () => deliverWorkspace(run, options));
  const { appId, op, installed, warnings } = data;
  const unprinted = warnings.length - MAX_PRINTED_WARNINGS;
  const outcome = installed
    ? `${op === 'create' ? 'Installed' : 'Updated'} ${appId} (${installed.installMode}, rev:${installed.rev}).`
    : `${appId} passed its checks. Nothing was installed.`;
  const lines = [
    ...warnings
      .slice(0, MAX_PRINTED_WARNINGS)
      .map((warning) => `${paint('yellow', 'Warning:')} ${toOneLine(warning)}`),
    ...(unprinted > 0 ? [`${unprinted} more; --json lists them all.`] : []),
    paint('green', outcome),
  ];
  return { data, text: lines.join('\n') };
};
