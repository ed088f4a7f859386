import type { AuthoringOp } from '../../../../contracts/authoring/commands.ts';
import type { Arguments } from '../arguments.ts';
import type { Run } from '../command-table.ts';
import { withDirectorLock } from '../workflow/director-lock.ts';
import { prepareWorkspace } from '../workflow/prepare.ts';
import { WorkflowRun } from '../workflow/run.ts';

export const createPrepare: Run = (args) => prepare(args, 'create');
export const editPrepare: Run = (args) => prepare(args, 'update');

async function prepare(args: Arguments, op: AuthoringOp) {
  const run = new WorkflowRun(args);
  const data = await withDirectorLock(run, () =>
    prepareWorkspace(run, op, args.list('--source-ref'), args.has('--keep-unfinished')),
  );
  const text = `Prepared ${data.dir} for ${run.installId}. Edit its files, then run \`kivoapp deliver\` there.`;
  return { data, text };
}
