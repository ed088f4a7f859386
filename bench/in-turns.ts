// Machines differ, so we compare our way with the plainest way, both on the same machine and in
// turns: what slows one of them down slows the other too.

export interface Measured {
  ratio: number;
  goal: number;
  details: string[];
}

export async function inTurns(
  ours: () => Promise<number>,
  plain: () => Promise<number>,
  unit: string,
  rounds = 15,
): Promise<Pick<Measured, 'ratio' | 'details'>> {
  // The first calls load and compile.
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
