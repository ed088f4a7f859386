// Between an app page in an inline frame and the shell. Each document posts `FRAME_HELLO` once, with
// a message port that carries everything else.

export const FRAME_HELLO = 'kivo:connect';

export type FrameMessage =
  | { type: 'kivo:call'; id: number; channel: string; args: unknown[] }
  | { type: 'kivo:send'; channel: string; args: unknown[] }
  | { type: 'kivo:ready' | 'kivo:gone' }
  | { type: 'kivo:open-link'; url: string };

export type HostMessage =
  | { type: 'kivo:reply'; id: number; result?: unknown; error?: string }
  /** A channel of `PageMessages`. */
  | { type: 'kivo:push'; channel: string; payload?: unknown };
