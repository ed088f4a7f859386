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
