/** One area's texts. A key that lacks its Chinese text doesn't compile. */
export function pair<Texts extends Record<string, string>>(texts: {
  en: Texts;
  zh: { [Key in keyof Texts]: string };
}) {
  return texts;
}
