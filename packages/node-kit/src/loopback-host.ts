/** Whether the `hostname` of a URL is this computer. */
export const isLoopbackHost = (hostname: string): boolean =>
  /^(127(\.\d+){3}|\[::1\]|(.+\.)?localhost)$/.test(hostname);
