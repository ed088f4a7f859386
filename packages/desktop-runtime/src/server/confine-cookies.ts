/**
 * Keeps the cookies that a page sets to its own host. All hosts of a scheme share one cookie jar:
 * cookies for the parent domain could overflow other pages' request headers, and high-priority ones
 * could evict the auth cookie. Runs in the page's main world.
 */
export function confineCookies(ownDomains: string[]): void {
  // `origin`, unlike `location`, is inherited by blank frames.
  if (!ownDomains.some((domain) => origin.endsWith(`.${domain}`))) return;
  const { apply } = Reflect;
  const { set } = Object.getOwnPropertyDescriptor(Document.prototype, 'cookie') ?? {};
  Object.defineProperty(Document.prototype, 'cookie', {
    set(cookie: string) {
      // Of repeated attributes the last one counts.
      if (set) apply(set, this, [`${cookie}; Domain=; Priority=Medium`]);
    },
  });
  const setInStore = CookieStore.prototype.set;
  CookieStore.prototype.set = function (this: CookieStore, ...args: unknown[]) {
    if (typeof args[0] === 'object') args[0] = { ...args[0], domain: null };
    return apply(setInStore, this, args);
  };
}
