// The reply envelope of device and LAN actions.
import { messageOf } from '../message-of.ts';
import { BridgeError } from './errors.ts';

export type DeviceErrorCode =
  | 'CAPABILITY_MISSING'
  | 'INVALID_ARGS'
  | 'NOT_IMPLEMENTED'
  | 'INTERNAL'
  | 'USER_DENIED'
  | 'USER_CANCELLED'
  | 'DENIED_SCAN_DETECTED'
  | 'DENIED_BLOCKED_PORT'
  | 'LIMIT_EXCEEDED'
  | 'UNKNOWN_HANDLE'
  | 'DEVICE_GONE'
  | 'DEVICE_BUSY'
  | 'GATT_DISCONNECTED'
  | 'SOCKET_ERROR'
  | 'SOCKET_CLOSED'
  | 'CONNECT_TIMEOUT'
  | 'UNKNOWN_SESSION'
  | 'SESSION_LIMIT'
  | 'PIN_REQUIRED'
  | 'PIN_EXPIRED'
  | 'PIN_WRONG'
  | 'PIN_EXHAUSTED'
  | 'TOFU_MISMATCH'
  | 'BACKPRESSURE'
  | 'ADB_NOT_BUNDLED'
  | 'LIBIMD_NOT_BUNDLED';

interface DeviceFailure {
  ok: false;
  code: DeviceErrorCode;
  hint: string;
  /** Whether the same call may succeed later. */
  retryable: boolean;
  nextActions?: string[];
}

export type DeviceActionResult<Data = unknown> = { ok: true; data: Data } | DeviceFailure;

export class DeviceError extends BridgeError {
  readonly failure: DeviceFailure;

  constructor(
    code: DeviceErrorCode,
    hint: string,
    advice: Partial<Pick<DeviceFailure, 'retryable' | 'nextActions'>> = {},
  ) {
    super(code === 'CAPABILITY_MISSING' ? 'PERMISSION_DENIED' : 'DEVICE_ERROR', hint);
    this.failure = { ok: false, code, hint, retryable: false, ...advice };
  }
}

export const isBrokerAction = (action: string) =>
  /^(broker\.ready$|stream\.(un)?subscribe$|device\.|rtc\.|net\.(mdns|ssdp|udp|tcp)\.)/.test(
    action,
  );

/** Also translates the refusals of the bridge's own checks. */
export function toDeviceFailure(error: unknown): DeviceFailure {
  if (error instanceof DeviceError) return error.failure;
  const failure = { ok: false, hint: messageOf(error), retryable: false } as const;
  switch (error instanceof BridgeError && error.code) {
    case 'PERMISSION_DENIED':
      return { ...failure, code: 'CAPABILITY_MISSING' };
    case 'INVALID_ARGS':
    case 'UNKNOWN_ACTION':
      return { ...failure, code: 'INVALID_ARGS' };
    default:
      return { ...failure, code: 'INTERNAL', retryable: true };
  }
}
