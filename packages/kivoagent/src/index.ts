import type { LLMToolDefinition } from './interface.ts';
import { browserTools } from './tools/browser.ts';
import { ownTools } from './tools/toolbox.ts';

export { createKivoAgentEngine } from './engine.ts';
export type * from './events.ts';
export { onCorruptFile } from './files/state-file.ts';
export { type ImageSniff, sniffImageMime } from './images.ts';
export type * from './interface.ts';
export { openPushStore } from './jobs/push-store.ts';
export { getContextLength, getEffectiveMaxTokens } from './model/catalog.ts';
export { createProvider } from './model/provider.ts';
export { endpointUrl, protocolOf } from './model/route.ts';
export { registerOutboundChannel } from './outbound.ts';
export { openStoredSessions, type SessionOperations } from './sessions/stored-sessions.ts';
export { RECOMMENDED_PYTHON_PACKAGES_FOR_OFFICE } from './tools/code.ts';

/** All built-in tools, as offered when the host supplies every provider. */
export const createDefaultTools = (): LLMToolDefinition[] =>
  [...ownTools, ...browserTools].map(({ definition }) => definition);
