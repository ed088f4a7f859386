// The shell's access to the agent-to-agent bus. Without the desktop, a call fails.
import type {
  A2ACompletion,
  A2ADraft,
  A2AEvent,
  A2AEventQuery,
  A2AParticipant,
  A2ARegisteredParticipant,
} from '../../../contracts/a2a/records.ts';
import { desktopAPI } from '../../desktop-api.ts';

const required = <Reply>(reply: Promise<Reply> | undefined): Promise<Reply> =>
  reply ?? Promise.reject(new Error('A2A_UNAVAILABLE: the desktop is not connected'));

export const sendA2A = (draft: A2ADraft) => required(desktopAPI()?.a2aSend?.(draft));

export const claimA2A = (messageId: string, claimant: A2AParticipant) =>
  required(desktopAPI()?.a2aClaim?.(messageId, claimant));

export const withdrawA2A = (messageId: string) => required(desktopAPI()?.a2aWithdraw?.(messageId));

export const completeA2A = (completion: A2ACompletion) =>
  required(desktopAPI()?.a2aComplete?.(completion));

export const listA2APending = (target?: A2AParticipant) =>
  required(desktopAPI()?.a2aListPending?.(target));

export const listA2AEvents = (query: A2AEventQuery) =>
  required(desktopAPI()?.a2aListEvents?.(query));

export const syncA2AParticipants = (apps: A2ARegisteredParticipant[]) =>
  required(desktopAPI()?.a2aSyncParticipants?.(apps));

export const reportA2AActivity = (correlationId: string): void =>
  desktopAPI()?.a2aReportActivity?.(correlationId);

export const subscribeA2AEvents = (listener: (event: A2AEvent) => void): (() => void) =>
  desktopAPI()?.onA2AEvent?.(listener) ?? (() => {});
