export type * from './events.ts';
export type * from './interface.ts';
