export type UiEngineState =
  | 'no-engine'
  | 'no-config'
  | 'no-apikey'
  | 'auth-failed'
  | 'provider-unreachable'
  | 'unknown-error'
  | 'ready';

/** The agent engine's status as shown in the shell. */
export interface UiEngineStatus {
  state: UiEngineState;
  loopActive: boolean;
  /** `code` is `auth-failed`, `provider-unreachable`, `unknown` or another engine error code. */
  lastStartError?: { code: string; message: string; at: number };
  /** The engine could not be created, or failed to report its status. */
  factoryError?: { message: string; at: number };
}
