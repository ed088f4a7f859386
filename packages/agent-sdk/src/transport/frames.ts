// What travels on the agent channel. Parameters, results and events are encoded as JSON text.

export const AGENT_CHANNEL = 'kivostrell.agent';

export type TransportFrame =
  | { kind: 'rpc.req'; id: string; method: string; params: string }
  | { kind: 'rpc.res'; id: string; ok: boolean; payload: string }
  | { kind: 'event'; payload: string }
  | { kind: 'ack'; sessionId: string; seq: number };

export const encode = (value: unknown): string => JSON.stringify(value ?? null);

/** Throws for malformed text. */
export const decode = (text: string): unknown => JSON.parse(text);
