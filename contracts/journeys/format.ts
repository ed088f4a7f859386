// The format of journeys, for the prompts of agents that write them.
import { actions, looks } from './steps.ts';

const list = (forms: Record<string, { args: string }>) =>
  Object.entries(forms)
    .map(([verb, { args }]) => `${verb} ${args}`.trim())
    .join('; ');

export const describeJourneyFormat = (): string => `\
[{"goal": "split a trip's costs", "steps": [["enter", "Name", ["Ann", "Bob"]], ["fill", "What for", "Taxi"], ["fill", "Amount", 30], ["press", "Add cost"], ["sees", "Bob owes Ann 15.00"], ["reload"], ["sees", "Bob owes Ann 15.00"], ["press", "Delete", "Taxi"], ["lacks", "Taxi"]]}]
Do: ${list(actions)}; repeat n [steps].
See: ${list(looks)}.
Labels are the visible ones; label#2 is the second such, and near is a text of the same row or card. \`enter\` types and presses Enter, \`answer\` is for the next prompt or confirm, \`later\` moves the clock. In a text, … stands for anything between, /…/ is a pattern, and {today}, {today-7} and {today+1y} are dates (YYYY-MM-DD).
Each journey starts at 10:00 with an empty app. Its "day": "2026-03-04" is for apps to which weekdays or months matter, "random": [0.5, …] fixes Math.random, and "net": {"part of an address": reply} what servers answer, or 503 for one that fails.`;
