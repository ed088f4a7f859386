import { type DescribedElement, formatElementBlock } from '../../../../contracts/element-block.ts';

/** Puts the descriptions of the selected elements before the draft. */
export function withElements(elements: readonly DescribedElement[], draft: string): string {
  return [...elements.map(formatElementBlock), ...(draft ? [draft] : [])].join('\n\n');
}
