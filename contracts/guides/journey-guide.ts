// Tells agents how to write an app's journeys. It is a part of the rules for apps.
import { describeJourneyFormat } from '../journeys/format.ts';

export const renderJourneyGuide = (): string => `\
\`journeys.json\` says how the app is used. Write it before the code, from the request alone: one to three journeys of 5 to 15 steps with made-up values, as the user would go them. The desktop plays them after every change.

- Enter two different things. After a change or deletion see the new and the untouched neighbour, and that the old is missing: the entry and also the old total. Reload after the first entry and at the end: the app then opens with its first view. Try the edge that the request names. In an app that only shows something, let time pass with \`later\`.
- If one fails, decide from the request whether the app or the journey is wrong. Later, change an old journey only where the request changes that very part, and tell the user.

${describeJourneyFormat()}`;

/** Completes `resources/agent/guides/APP_RULES.md`. */
export const completeAppRules = (text: string): string =>
  text.replace('{{JOURNEYS}}', renderJourneyGuide);
