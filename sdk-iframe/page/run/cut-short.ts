// Whether work was cut short: by a stop, a failure, or the end of the program. The user's next message
// then goes on with it, whatever it says.
import { transcript } from '../state.ts';

const prefix = 'run-end-';

/** The id of the notice that says so. */
export const cutShortNoticeId = (what: string) => `${prefix}${what}`;

const agentItems = ['assistant_text', 'tool_use', 'task'];

export function isWorkCutShort(): boolean {
  const items = transcript.getMessages();
  const endAt = items.findLastIndex(
    (item) => item.id.startsWith(prefix) || (item.type === 'card' && item.cardType === 'stuck'),
  );
  return endAt >= 0 && !items.slice(endAt).some(({ type }) => agentItems.includes(type));
}
