export * from './narrative.ts';
