/**
 * Keeps the document to the sites that it has used so far, until it is left: whatever its scripts know
 * cannot be sent elsewhere. It may still be left for another site.
 */
export function confineDocument(): void {
  const policy = document.createElement('meta');
  const used = performance.getEntriesByType('resource').map(({ name }) => URL.parse(name)?.host);
  const hosts = [...new Set([location.host, ...used])].filter(Boolean).join(' ');
  policy.httpEquiv = 'Content-Security-Policy';
  policy.content = `default-src 'unsafe-inline' 'unsafe-eval' data: blob: ${hosts}`;
  document.head.append(policy);
}
