export { toWebAddress } from './addresses.ts';
export { afterPage } from './compositor/after-page.ts';
export { startDesktop } from './desktop.ts';
export { StartFailure } from './failure.ts';
export type * from './interface.ts';
export { bridgeSource, callSource } from './messages/page-script.ts';
export { followUserState } from './page-state.ts';
export { TYPED_LOCATION } from './synthetic-input.ts';
