// Machines differ, so a benchmark reports the ratio of our implementation to a plain baseline. The
// two run alternately, so that background load affects both alike.

export interface BenchmarkResult {
  ratio: number;
  goal: number;
  details: string[];
}

export async function compare(
  ours: () => Promise<number>,
  plain: () => Promise<number>,
  unit: string,
  rounds = 15,
): Promise<Pick<BenchmarkResult, 'ratio' | 'details'>> {
  // Warm-up.
  await ours();
  await plain();
  const measured: [number, number][] = [];
  for (let round = 0; round < rounds; round++) measured.push([await ours(), await plain()]);

  const describe = (name: string, values: number[]) => {
    const sorted = values.toSorted((one, other) => one - other);
    const median = sorted[rounds >> 1] ?? 0;
    const spread = `${sorted[0]?.toFixed(1)} to ${sorted.at(-1)?.toFixed(1)}`;
    return { median, line: `${name}: ${median.toFixed(1)} ${unit} (${spread})` };
  };
  const one = describe(
    'ours',
    measured.map(([value]) => value),
  );
  const other = describe(
    'plain',
    measured.map(([, value]) => value),
  );
  return { ratio: one.median / other.median, details: [one.line, other.line] };
}
