export { getCachedAppOwner, rememberAppOwner } from './app-owner.ts';
export * from './bridge.ts';
export * from './card-channel.ts';
export type * from './lark-client.ts';
export * from './lark-errors.ts';
export { createFeishuToolRouter } from './tool-router.ts';
