/** A server on this machine or in the local network. */
export const isLocalHost = (hostname: string): boolean =>
  /^(localhost|0\.0\.0\.0|\[?::1\]?|127\..+|10\..+|192\.168\..+|172\.(1[6-9]|2\d|3[01])\..+)$/i.test(
    hostname,
  );
