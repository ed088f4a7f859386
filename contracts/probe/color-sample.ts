/** An expression that gives a page's eight most used colours, the most frequent first. */
export const buildColorSampleScript = () => `(${sampleColors})()`;

function sampleColors(): string[] {
  const counts = new Map<string, number>();
  for (const element of [...document.querySelectorAll('*')].slice(0, 300)) {
    const { color, backgroundColor, borderColor } = getComputedStyle(element);
    for (const value of [color, backgroundColor, borderColor]) {
      if (['', 'transparent', 'rgba(0, 0, 0, 0)'].includes(value)) continue;
      counts.set(value, (counts.get(value) ?? 0) + 1);
    }
  }
  return [...counts]
    .sort((a, b) => b[1] - a[1])
    .slice(0, 8)
    .map(([value]) => value);
}
