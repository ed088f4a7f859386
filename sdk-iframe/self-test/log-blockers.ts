// What the app's logs say went wrong since it was installed.
import type { LogEntry } from '../../contracts/cli-bridge/messages.ts';
import { isRecord } from '../../contracts/records.ts';
import { isTestRefusal } from '../../contracts/review/trial-errors.ts';

const MAX_QUOTED = 3;

export function runtimeErrorBlockers(log: LogEntry[], since = ''): string[] {
  const errors = log
    // An error waits up to a minute for repeats, so its entry can be newer than the install.
    .filter(({ last_seen: lastSeen }) => !(typeof lastSeen === 'string' && lastSeen < since))
    .filter(({ sample }) => !(isRecord(sample) && (sample.isOfMain || isRefusal(sample))))
    .filter((entry) => !isTestRefusal(messageOfEntry(entry)));
  const messages = [...new Set(errors.map(messageOfEntry))].slice(0, MAX_QUOTED);
  return messages.map((message) => `runtime-errors: ${message}`.slice(0, 500));
}

/** What the browser refuses, such as a microphone or a sound in a test, was thrown by no code. */
const isRefusal = ({ kind, stack }: Record<string, unknown>) =>
  kind === 'promise_rejection' && !stack;

/** A refused bridge call resolves instead of throwing, so only the sandbox trace shows it. */
export function missingCapabilityBlockers(feedback: LogEntry[], declared: unknown): string[] {
  const blockers = feedback.flatMap(({ event_type, action, detail }) => {
    if (event_type !== 'sandbox_observer' || !isRecord(detail) || detail.isOfMain) return [];
    const message = String(detail.message);
    if (detail.errorCode !== 'PERMISSION_DENIED' || !/capability[ _]required/i.test(message))
      return [];
    // A declared capability was switched off by the user, which no repair can change.
    const names = message.replace('_capability_required', '').split(/[^\w.:-]+/);
    if (Array.isArray(declared) && declared.some((name) => names.includes(name))) return [];
    return [`runtime-errors: ${action} was refused: ${message}`];
  });
  return [...new Set(blockers)].slice(0, MAX_QUOTED);
}

function messageOfEntry(entry: LogEntry): string {
  return String((isRecord(entry.sample) ? entry.sample : entry).message);
}
