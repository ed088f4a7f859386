// The requests in the conversation, for a run that goes on with one of them.
import { acceptedItems } from '../refused-messages.ts';
import { editsExistingApp } from '../state.ts';
import type { UserMessage } from '../transcript/store/messages.ts';
import { localChatOnlyReply } from './local-route.ts';

/** A creation is the sum of its requests. An edit is the last one, with the answers about it. */
export function findOpenRequests(latest?: UserMessage): UserMessage[] {
  const requests = acceptedItems().filter(
    (item): item is UserMessage =>
      item.type === 'user_message' && item !== latest && !localChatOnlyReply(item.text),
  );
  const start = requests.findLastIndex(({ isAnswer }) => !isAnswer);
  return editsExistingApp() ? requests.slice(Math.max(0, start)) : requests;
}

export const pathsOf = (requests: readonly { localPaths?: string[] }[]): string[] => [
  ...new Set(requests.flatMap(({ localPaths = [] }) => localPaths)),
];
