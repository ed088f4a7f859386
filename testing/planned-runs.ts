// What tests of planned runs share: the scripted planner, and a checked view of a run's events.
import { expect } from 'vitest';
import type { RunEvent } from '../contracts/authoring/run-events.ts';
import { MODEL_KEY } from './authoring-script.ts';
import type { ModelTurn } from './model-server.ts';

export const planAnswer = (...steps: string[]): ModelTurn => ({
  text: JSON.stringify({ title: 'Counter', summary: 'A button that counts', steps }),
});

/** Fails unless the run has exactly one end event, as its last, and never shows the key. */
export function readPlannedRun(events: RunEvent[]) {
  const ends = events.filter(({ event }) => ['done', 'error', 'aborted'].includes(event));
  expect(ends).toEqual([events.at(-1)]);
  expect(JSON.stringify(events)).not.toContain(MODEL_KEY);
  const rows = events.map(({ event, data }) => {
    const fields = data as unknown as Record<string, unknown>;
    const subtype = event === 'health_event' ? fields.kind : event !== 'message' && fields.type;
    return { name: String(subtype || event), fields };
  });
  return {
    end: { event: ends[0]?.event, ...rows.at(-1)?.fields } as Record<string, unknown>,
    /** Events are named by their kind or type where they have one. */
    all: (wanted: string) => rows.filter(({ name }) => name === wanted).map(({ fields }) => fields),
    /** The names that match, in order. */
    course: (pattern: RegExp) => rows.map(({ name }) => name).filter((name) => pattern.test(name)),
  };
}
