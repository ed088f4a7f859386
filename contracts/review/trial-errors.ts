// While the desktop tries an app, it refuses some calls that the installed app may make. The errors
// that follow are not the app's fault.
import type { SilentRenderError, SilentRenderResult } from '../ipc/silent-render.ts';

export const POP_UP_REFUSAL = 'Nothing may pop up while the app is being tested';
/** Part of every error that a trial copy answers because nothing may leave it. */
export const HELD_BACK = 'No connection while the app is being tested';
/** Whether an error comes from the test itself: it refuses calls that the app may make otherwise. */
export const isTestRefusal = (text: string) =>
  text.includes(POP_UP_REFUSAL) || text.includes(HELD_BACK);
/** For the text of a page, which may quote such errors. */
export const withoutTestRefusals = (text: string) =>
  text
    .split('\n')
    .filter((line) => !isTestRefusal(line))
    .join('\n');
export const TRIAL_REFUSAL = 'is not available before the app is installed';
/** A trial has no access to local networks, whatever its manifest declares. */
const localNetworkRefusal = /(?:local|lan)_network_capability_required/;

/** Whether an error of a trial run before the install means that the page cannot start. */
export function breaksLoad({ kind, message, source = '' }: SilentRenderError): boolean {
  if (message.includes(TRIAL_REFUSAL) || localNetworkRefusal.test(message)) return false;
  if (kind === 'load_failed') return true;
  // An image from the web may be missing, but none of the app's own files.
  if (message.startsWith('Failed to load')) return !/^https?:/.test(source);
  // The page still runs after a blocked request, or an error that it has caught and logged.
  return message.startsWith('Uncaught');
}

const blockedRequest =
  /ERR_BLOCKED_BY_CLIENT|Content Security Policy.*(?:connect|img|media|font)-src|^Fetch API cannot load.*Content Security Policy|TypeError: Failed to fetch$/m;

/** A trial run has no network, and what fails for that reason is no bug of the app. */
export function withoutBlockedRequests(render: SilentRenderResult): SilentRenderResult {
  const errors = render.errors.filter(({ message }) => !blockedRequest.test(message));
  return { ...render, errors, errorCount: errors.length };
}

/** The desktop inserts scripts into a page, so only a script file's line numbers are true. */
export const trueLineOf = ({ source = '', line }: SilentRenderError) =>
  /\.m?js$/.test(source) ? line : undefined;

export function describeLoadError(error: SilentRenderError): string {
  const [file, line] = [error.source?.split('/').at(-1), trueLineOf(error)];
  return file ? `${error.message} at ${file}${line ? `:${line}` : ''}` : error.message;
}
