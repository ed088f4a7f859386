export const IPC_PROTOCOL_VERSION = 1;

/** The header of every message on the MCP channels. */
export interface IpcEnvelope {
  v: typeof IPC_PROTOCOL_VERSION;
  id: string;
  /** ISO time at which the message was built. */
  ts: string;
}

export function makeEnvelope(): IpcEnvelope {
  return { v: IPC_PROTOCOL_VERSION, id: crypto.randomUUID(), ts: new Date().toISOString() };
}

export function isValidEnvelope(value: unknown): value is IpcEnvelope {
  const { v, id, ts } = (value ?? {}) as Record<string, unknown>;
  return v === IPC_PROTOCOL_VERSION && typeof id === 'string' && typeof ts === 'string';
}
