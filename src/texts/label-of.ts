import { ownValue } from '../../contracts/records.ts';
import type { Locale } from '../../contracts/texts/translator.ts';

/** Looks up a name that comes from outside, such as a capability. An unknown one stands for itself. */
export function labelOf(
  labels: Record<string, string | Record<Locale, string>>,
  name: string,
  locale: Locale,
): string {
  const label = ownValue(labels, name) ?? name;
  return typeof label === 'string' ? label : label[locale];
}
