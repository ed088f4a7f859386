// Maps engine errors to user-facing explanations.
import { findModelFailure } from '../../../../contracts/engine/model-failure.ts';
import type { PlainTextKey } from '../../../texts/catalog.ts';

interface FriendlyError {
  title: PlainTextKey;
  hint: PlainTextKey;
}

/** What a failed model call does not explain. */
const KNOWN_ERRORS: [pattern: RegExp, FriendlyError][] = [
  [/ENOSPC/, { title: 'errorCard.diskFull', hint: 'errorCard.diskFullHint' }],
  [/safety_valve_exceeded/, { title: 'errorCard.safetyValve', hint: 'errorCard.safetyValveHint' }],
  [
    /(?:invalid|unsupported|only)\b.{0,200}temperature|temperature.{0,200}\bonly\b/i,
    { title: 'errorCard.temperature', hint: 'errorCard.temperatureHint' },
  ],
];

export function matchKnownError(text: string, code = ''): FriendlyError | undefined {
  const known = KNOWN_ERRORS.find(([pattern]) => pattern.test(`${code} ${text}`));
  if (known) return known[1];
  const cause = findModelFailure(text, code);
  return cause && { title: `modelFailure.${cause}`, hint: `modelFailureStep.${cause}` };
}

export const isUpstreamApiInstability = (text: string, code?: string) =>
  ['unreachable', 'unstable'].includes(findModelFailure(text, code) ?? '');

export const genericFriendly = (isRecoverable: boolean): FriendlyError =>
  isRecoverable
    ? { title: 'errorCard.recoverable', hint: 'errorCard.recoverableHint' }
    : { title: 'errorCard.fatal', hint: 'errorCard.fatalHint' };
