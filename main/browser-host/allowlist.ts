// The hosts on which the agent may act: `webview_config.agent_allowlist` of the manifest.

export function extractHostname(url: unknown): string | undefined {
  const hostname = typeof url === 'string' ? URL.parse(url)?.hostname : undefined;
  return hostname?.toLowerCase().replace(/\.$/, '') || undefined;
}

/** An entry is a host name, `*.` and a domain (without the domain itself), or `*`. */
function hostMatchesEntry(hostname: string, entry: string): boolean {
  const pattern = entry.trim().toLowerCase();
  if (pattern === '*') return true;
  if (pattern.startsWith('*.')) return pattern.length > 2 && hostname.endsWith(pattern.slice(1));
  return hostname === pattern;
}

function matchAllowlist(hostname: string, allowlist: unknown): boolean {
  if (!Array.isArray(allowlist)) {
    console.warn('[domain-policy] matchAllowlist called with non-array allowlist — denying');
    return false;
  }
  return allowlist.some((entry) => typeof entry === 'string' && hostMatchesEntry(hostname, entry));
}

/** Without a `hostname` the URL itself is unusable. */
export function checkUrlAllowed(
  url: unknown,
  allowlist: unknown,
): { allowed: boolean; hostname: string | undefined } {
  const hostname = extractHostname(url);
  return { allowed: hostname !== undefined && matchAllowlist(hostname, allowlist), hostname };
}
