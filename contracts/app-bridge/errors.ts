/** The codes of error replies, each with its meaning. */
const BRIDGE_ERROR_CODES = {
  UNKNOWN_APP: 'The calling page belongs to no app.',
  UNKNOWN_ACTION: 'No action has exactly this name.',
  INVALID_ARGS: 'The payload is malformed.',
  PERMISSION_DENIED: 'A capability is undeclared or switched off, or the target is out of bounds.',
  RATE_LIMITED: 'Too many calls; try again later.',
  PAYLOAD_TOO_LARGE: 'A field of the payload exceeds its size limit.',
  QUOTA_EXCEEDED: 'The key-value storage is full.',
  DISK_FULL: 'There is no room on the disk for the value.',
  DB_ERROR: 'The SQL statement failed or is not allowed.',
  NOT_FOUND: 'The file, folder, program or thread does not exist.',
  FILE_TOO_LARGE: 'The file exceeds the size limit.',
  READ_ERROR: 'The picked file cannot be read.',
  NETWORK_ERROR: 'The request failed before a complete response arrived.',
  REDIRECT_BLOCKED: 'The response redirects to an address that the app may not reach.',
  RESPONSE_TOO_LARGE: 'The response exceeds the size limit.',
  TIMEOUT: 'The request or statement took too long.',
  WS_ERROR: 'The WebSocket could not be opened, or is not open.',
  LLM_ERROR: 'No model is configured, or the model call failed.',
  INSTALL_REQUIRED: 'A declared program is not installed, or its download failed.',
  ALREADY_RUNNING: 'The daemon has been started before.',
  PROCESS_ERROR: 'The program could not be started.',
  BUDGET_EXCEEDED: "The model call exceeds the app's token budget for one call or for the day.",
  RECURSION_FUSE: 'The chain has made 8 model calls or 16 wakes, or is older than 10 minutes.',
  DEVICE_ERROR: "A device or LAN action failed; the reply's `code` and `hint` say why.",
  PORT_IN_USE: 'The app already listens on this port.',
  LIMIT_EXCEEDED: 'The app listens on too many ports.',
  LISTEN_ERROR: 'The port could not be opened.',
  NOT_LISTENING: 'The app has no server on this port.',
  NOT_CONNECTED: 'The peer is not connected.',
  MESSAGE_TOO_LARGE: 'The message exceeds the size limit.',
  SEND_ERROR: 'The message could not be sent.',
  BRIDGE_ERROR: 'Any other failure.',
} as const;

type BridgeErrorCode = keyof typeof BRIDGE_ERROR_CODES;

/** A failed call resolves to this record; it does not reject. */
export interface BridgeErrorReply {
  __error: BridgeErrorCode;
  message: string;
}

/** Thrown by an action's handler; the dispatcher turns it into an error reply. */
export class BridgeError extends Error {
  readonly code: BridgeErrorCode;

  constructor(code: BridgeErrorCode, message: string) {
    super(message);
    this.code = code;
  }
}
