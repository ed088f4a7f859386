// Tells the host what the page still owes the user, so that it keeps the page alive for that long.
import type { OwedWork } from '../../../contracts/authoring/page-messages.ts';
import { getState, type PageState, usePageState } from '../state.ts';
import { postToHost } from './channel.ts';

let isReporting = false;
let reported: string | undefined;
let isScheduled = false;

/** Call it once the channel is open. */
export function startReportingWork(): void {
  if (isReporting) return;
  isReporting = true;
  // Later, because one piece of work often ends just before the next begins.
  usePageState.subscribe(() => {
    if (!isScheduled) setTimeout(report);
    isScheduled = true;
  });
  report();
}

function report(): void {
  isScheduled = false;
  const work = owedWork(getState());
  if (work.join() === reported) return;
  reported = work.join();
  postToHost({ type: 'owed_work', work });
}

function owedWork({ pendingRequests, pendingCreate, run, closingRun, followUps }: PageState) {
  const work: OwedWork[] = [];
  if (pendingRequests > 0) work.push('message');
  if (pendingCreate) work.push('confirmation');
  if (run || closingRun) work.push('run');
  if (followUps.length > 0) work.push('queue');
  return work;
}
