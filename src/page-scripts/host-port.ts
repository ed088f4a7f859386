// The scripts of this folder run inside app pages, where they lose their closure: each function uses
// only its parameters. What they add to a page is named `__qv_…`, and their messages `qv:…`.

interface HostPort {
  _parentRef?: { postMessage?(data: unknown, target: string): void };
}

export type PostToHost = typeof postToHost;

/** Sends a message from an app's page to the shell. Does nothing in a page without a bridge. */
export function postToHost(message: { type: `qv:${string}`; payload?: unknown }): void {
  (globalThis as HostPort)._parentRef?.postMessage?.(message, '*');
}
