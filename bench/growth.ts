// How the cost of everyday work grows with what a user has collected. Each file in `growth` compares
// one step with little data to the same step with much. The result is the worst growth in relation to
// its limit.
import type { BenchmarkResult } from './compare.ts';
import { repeatedEdit } from './growth/repeated-edit.ts';
import { savedMessage } from './growth/saved-message.ts';
import { sentImages } from './growth/sent-images.ts';

export interface Growth {
  step: string;
  /** With little data and with much, in the same unit. */
  costs: [little: number, much: number];
  unit: string;
  /** How many times as much the step may cost. */
  limit: number;
}

const measurements: (() => Growth | Promise<Growth>)[] = [savedMessage, sentImages, repeatedEdit];

export default async function measureGrowth(): Promise<BenchmarkResult> {
  const details: string[] = [];
  let ratio = 0;
  for (const measure of measurements) {
    const { step, costs, unit, limit } = await measure();
    const growth = costs[1] / costs[0];
    const [little, much] = costs.map((cost) => `${cost.toPrecision(3)} ${unit}`);
    details.push(`${step}: ${little}, then ${much} (${growth.toFixed(2)} times, limit ${limit})`);
    ratio = Math.max(ratio, growth / limit);
  }
  return { goal: 1, ratio, details };
}
