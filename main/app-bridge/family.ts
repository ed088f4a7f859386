import type { z } from 'zod';
import type { ActionDefinition, ActionDefinitions } from '../../contracts/app-bridge/action.ts';
import type { Caller } from '../ipc/registry.ts';
import type { SandboxCategory } from '../logs/sandbox-trace.ts';

/** One call that has passed the capability and payload checks. */
export interface BridgeCall {
  appId: string;
  /** Declared by the app and not switched off by the user. */
  capabilities: readonly string[];
  /** The calling document. It is gone after a reload. */
  frame: Caller;
}

/** A handler returns the reply, or throws a `BridgeError`. */
export type Handlers<Actions extends ActionDefinitions> = {
  [A in keyof Actions]: (
    payload: z.output<Actions[A]['payload']>,
    call: BridgeCall,
  ) => z.output<Actions[A]['reply']> | Promise<z.output<Actions[A]['reply']>>;
};

export interface ServedAction {
  definition: ActionDefinition;
  /** Runs before the capability check. */
  prepare?(appId: string): Promise<void>;
  handle(payload: unknown, call: BridgeCall): unknown;
  /** Where every call is traced; without it only refusals are. */
  traceAs?: SandboxCategory | undefined;
}

export type ActionFamily = [action: string, served: ServedAction][];

/** Pairs each action of a contract with its handler. */
export function defineFamily<Actions extends ActionDefinitions>(
  actions: Actions,
  handlers: NoInfer<Handlers<Actions>>,
  traceAs?: SandboxCategory,
): ActionFamily {
  return Object.entries(actions).map(([action, definition]) => [
    action,
    { definition, handle: handlers[action] as ServedAction['handle'], traceAs },
  ]);
}
