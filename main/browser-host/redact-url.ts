const SENSITIVE_URL_PARAM_RE = /token|secret|password|auth|session|cookie|key|credential|code/i;

export const isHttp = ({ protocol }: URL) => protocol === 'http:' || protocol === 'https:';

/** The form in which a URL may be logged or reported: without credentials and secret parameters. */
export function redactBrowserUrlForOutput(text: string | undefined): string {
  const url = URL.parse(text ?? '');
  if (!url) return '';
  if (!isHttp(url)) return `${url.protocol}...`;
  url.username = '';
  url.password = '';
  const query = redactParameters(url.search);
  if (query) url.search = query;

  // A single-page app may keep a route in front of the fragment's parameters.
  const start = Math.max(url.hash.indexOf('?'), 0) + 1;
  const parameters = url.hash.slice(start);
  const fragment = parameters.includes('=') && redactParameters(parameters);
  if (fragment) url.hash = url.hash.slice(0, start) + fragment;
  return url.href;
}

/** Undefined when there is nothing to redact, so that the text keeps its encoding. */
function redactParameters(query: string): string | undefined {
  const parameters = new URLSearchParams(query);
  const names = [...parameters.keys()].filter((name) => SENSITIVE_URL_PARAM_RE.test(name));
  for (const name of names) parameters.set(name, '[REDACTED]');
  return names.length > 0 ? parameters.toString() : undefined;
}
