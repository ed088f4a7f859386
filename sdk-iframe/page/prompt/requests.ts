// The requests in the conversation, for a run that goes on with one of them.
import { isContinuationOnlyPrompt } from '../../../contracts/authoring/request-text.ts';
import { userMessages } from '../items.ts';
import { editsExistingApp } from '../state.ts';
import type { UserMessage } from '../transcript/store/messages.ts';
import { localChatOnlyReply } from './local-route.ts';

/** The user's messages that said more than "hello" or "go on". */
export const findRequests = () =>
  userMessages().filter(({ text }) => !localChatOnlyReply(text) && !isContinuationOnlyPrompt(text));

/** A creation is the sum of its requests. An edit is the last one, with the answers about it. */
export function findOpenRequests(latest?: UserMessage): UserMessage[] {
  const requests = findRequests().filter((message) => message !== latest);
  const start = requests.findLastIndex(({ isAnswer }) => !isAnswer);
  return editsExistingApp() ? requests.slice(Math.max(0, start)) : requests;
}

export const pathsOf = (requests: readonly { localPaths?: string[] }[]): string[] => [
  ...new Set(requests.flatMap(({ localPaths = [] }) => localPaths)),
];
