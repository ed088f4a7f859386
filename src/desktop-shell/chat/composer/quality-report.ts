// Turns the user's one-click report about an app into a repair request for the agent.
import { commentSafeJson } from '../../../../contracts/markers/grammar.ts';
import { appViewAPI } from '../../../hooks/app-view-api.ts';
import { logFeedback } from '../../../log-client.ts';
import type { ReportedIssue } from '../../../store/chat/composer-slice.ts';

const header =
  'You are a senior front-end engineer. Fix only the reported issue. Change no layout, colours or design unless the issue is "layout_broken". Read the app guides for the full app interface. Write the fixed `index.html`, then emit `KIVO_APP_READY`.';

const lifecycle = 'Lifecycle: render a loading state, load the data, render again.';

const guidance: Record<ReportedIssue, { title: string; checks: string[]; closing?: string }> = {
  page_frozen: {
    title: 'Page frozen / unresponsive',
    checks: [
      'Rendering is synchronous.',
      'A loading state is rendered before any network work.',
      'Every async function catches its errors and shows them to the user.',
      'Every interval is cleared, and every loop can end.',
    ],
    closing: lifecycle,
  },
  button_dead: {
    title: 'Button not responding',
    checks: [
      'Assigning `innerHTML` drops listeners: bind after rendering, or delegate.',
      "A delegated listener finds its button with `closest('[data-action]')`.",
      'No catch block swallows an error.',
    ],
    closing: lifecycle,
  },
  data_not_saving: {
    title: 'Data not saving / lost after reload',
    checks: [
      'Every change of the state is saved, with `kivostrell.storage` or `kivostrell.db`.',
      'The save is awaited, and a reply with `__error` is shown as a failure.',
      'The saved state is loaded at start, before anything can overwrite it.',
      'A database write does not re-render the page: render after it.',
      'Only JSON-safe values are saved.',
    ],
  },
  content_stale: {
    title: 'Content not updating after actions',
    checks: [
      'Every change of the state is followed by a render.',
      'Rendering reads the current state, not local copies of it.',
      'Every asynchronous operation ends by updating the state and rendering.',
    ],
  },
  layout_broken: {
    title: 'Layout broken / elements misaligned',
    checks: [
      'Colours come from the theme variables; none is hard-coded.',
      'The main container is `min(1000px, 100%)` wide and fits a 1024 × 768 viewport.',
      'Modal layers have a z-index of 1000 or more.',
      'The layout uses flexbox or grid, not fixed pixel widths.',
    ],
  },
};

export function buildUserReportFeedback(
  appId: string,
  issueType: ReportedIssue,
  note?: string,
  screenshot?: string,
): string {
  const { title, checks, closing } = guidance[issueType];
  const sizeKb = Math.round(((screenshot?.length ?? 0) * 0.75) / 1024);
  return [
    `<!--KIVO_FEEDBACK:${commentSafeJson({ appId, code: `user_report_${issueType}` })}-->`,
    header,
    ...(note ? [`User note: "${note}"`] : []),
    ...(screenshot
      ? [`[Screenshot attached: data:image/jpeg;base64,${screenshot.slice(0, 100)}... ${sizeKb}KB]`]
      : []),
    '',
    `User report: ${title}`,
    '',
    'Check these in order:',
    ...checks.map((check, index) => `${index + 1}. ${check}`),
    ...(closing ? [closing] : []),
  ].join('\n');
}

/** Records the report in the app's log, and returns the prompt to send. */
export async function prepareReport(
  { appId, issueType }: { appId: string; issueType: ReportedIssue },
  note: string,
): Promise<string> {
  const screenshot =
    issueType === 'layout_broken'
      ? await appViewAPI.screenshot(appId, { maxWidth: 1024, maxHeight: 768 }).catch(() => null)
      : null;
  logFeedback(appId, { event_type: 'user_report', issue: issueType, ...(note && { note }) });
  return buildUserReportFeedback(appId, issueType, note, screenshot?.base64);
}
