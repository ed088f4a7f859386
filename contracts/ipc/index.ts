// Every channel between the pages and the main process. Each family has a file of its own beside
// this one and joins here with one line.

/** Requests of a page that the main process answers. The value is the whole reply on the wire. */
// biome-ignore lint/suspicious/noEmptyInterface: families join as they are built
export interface Calls {}

/** One-way messages from a page to the main process. */
// biome-ignore lint/suspicious/noEmptyInterface: families join as they are built
export interface Sends {}

/** What the main process sends to the shell unasked: channel and payload. */
// biome-ignore lint/suspicious/noEmptyInterface: families join as they are built
export interface Pushes {}

/** The failed half of most replies. */
export interface Failure {
  ok: false;
  error: string;
}
