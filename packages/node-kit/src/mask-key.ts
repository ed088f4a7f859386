/** Replaces an API key in a text, such as a provider's error message, with "[key]". */
export function maskKeyInText(text: string, apiKey: string): string {
  const key = apiKey.trim();
  if (key === '') return text;
  const literal = key.replace(/\W/g, '\\$&');
  // A short placeholder key such as "x" also occurs inside ordinary words.
  const pattern = key.length < 6 ? `(?<!\\w)${literal}(?!\\w)` : literal;
  return text.replace(new RegExp(pattern, 'g'), '[key]');
}

/** Hides the user info, query values and fragment of a URL, even of one that does not parse. */
export const maskUrl = (url: string): string =>
  url
    .replace(/^((?:[a-z]+:\/\/)?)[^/?#]*@/i, '$1***@')
    .replace(/([?&][^=&#]*=)[^&#]*/g, '$1***')
    .replace(/#.+/s, '#***');
