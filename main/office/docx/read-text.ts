import { readParts, textPartsOf } from './package.ts';
import { collectTextGroups } from './xml.ts';

interface UniqueTextRun {
  text: string;
  occurrences: number;
  parts: string[];
}

const maxUniqueRuns = 2_000;

export async function extractDocxVisibleText(path: string, maxChars: number) {
  const texts: string[] = [];
  const uniqueRuns = new Map<string, UniqueTextRun>();
  for (const [part, xml] of textPartsOf(await readParts(path))) {
    for (const { text } of collectTextGroups(xml).flat()) {
      if (!text.trim()) continue;
      texts.push(text);
      const run = uniqueRuns.get(text);
      if (run) {
        run.occurrences++;
        if (!run.parts.includes(part)) run.parts.push(part);
      } else if (uniqueRuns.size < maxUniqueRuns) {
        uniqueRuns.set(text, { text, occurrences: 1, parts: [part] });
      }
    }
  }
  const visibleText = texts.join('\n');
  const textRuns = [...uniqueRuns.values()];
  const cjkTextRuns = textRuns.filter(({ text }) => /\p{Script=Han}/u.test(text));
  return {
    visibleText: visibleText.slice(0, maxChars),
    truncated: visibleText.length > maxChars,
    textRunCount: texts.length,
    uniqueRunCount: textRuns.length,
    cjkRunCount: cjkTextRuns.length,
    textRuns,
    cjkTextRuns,
  };
}
