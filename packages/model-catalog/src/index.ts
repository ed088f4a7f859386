export * from './lookups.ts';
export * from './schema.ts';
export * from './store.ts';
export * from './types.ts';
