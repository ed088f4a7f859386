import type { z } from 'zod';

/** One action that app pages can invoke. Hosts validate with it; the agent's guides document it. */
export interface ActionDefinition {
  /** One line, for the guides. */
  description: string;
  payload: z.ZodType;
  /** The reply on success. Failures are a `BridgeErrorReply`. */
  reply: z.ZodType;
  /** Capabilities of which the app needs one, in addition to the gateway's rule for the action. */
  needs?: readonly string[];
  /** An app from before capabilities existed needs to declare none of them. */
  allowsLegacy?: boolean;
  /** It is harmless, or works on what an earlier call has started: it waits for no answer of the user. */
  needsNoAnswer?: boolean;
  /** Whether a package may call it while it is test-rendered, before the user has consented. */
  isAllowedBeforeInstall?: boolean;
}

export type ActionDefinitions = Readonly<Record<string, ActionDefinition>>;
