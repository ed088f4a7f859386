import { messageOf } from '../../../contracts/message-of.ts';

export const failure = (error: string) => ({ ok: false as const, error });

/** A failed request, labelled with its operation. */
export const failureOf = (label: string) => (error: unknown) =>
  failure(`${label}: ${messageOf(error)}`);
