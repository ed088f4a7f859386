// The channels between the pages and the main process. Each family file beside this one adds its
// channels to these interfaces with `declare module`, and is listed in families.ts.
// biome-ignore-all lint/suspicious/noEmptyInterface: the families fill them

/** Requests from a page that the main process answers. The return type is the whole reply. */
export interface Calls {}

/** One-way messages from a page to the main process. */
export interface Sends {}

/** Events that the main process pushes to the shell: channel and payload. */
export interface Pushes {}

/** The error variant of most replies. */
export interface Failure {
  ok: false;
  error: string;
}
