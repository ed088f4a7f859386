export { StartFailure } from './failure.ts';
export type * from './interface.ts';
