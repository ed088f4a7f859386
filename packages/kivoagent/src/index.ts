export { createKivoAgentEngine } from './engine.ts';
export type * from './events.ts';
export { type ImageSniff, sniffImageMime } from './images.ts';
export type * from './interface.ts';
export { openPushStore } from './jobs/push-store.ts';
export { getContextLength, getEffectiveMaxTokens } from './model/catalog.ts';
export { endpointUrl, protocolOf } from './model/route.ts';
