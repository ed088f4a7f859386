export type UiEngineState =
  | 'no-engine'
  | 'no-config'
  | 'no-apikey'
  | 'auth-failed'
  | 'provider-unreachable'
  | 'unknown-error'
  | 'ready';

/** What the shell knows of the one agent engine. */
export interface UiEngineStatus {
  state: UiEngineState;
  loopActive: boolean;
  /** `code` is `auth-failed`, `provider-unreachable`, `unknown` or another word of the engine's. */
  lastStartError?: { code: string; message: string; at: number };
  /** The engine could not be made, or cannot say how it is. */
  factoryError?: { message: string; at: number };
}
