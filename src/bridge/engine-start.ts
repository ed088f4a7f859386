export * from '../model-config/engine-start.ts';
