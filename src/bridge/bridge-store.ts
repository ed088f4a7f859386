export * from '../store/bridge-store.ts';
