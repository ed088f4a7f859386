import type { ShareErrorCode } from '../../contracts/share/rpc.ts';

/** A refusal that a visitor's page can act on. */
export class ShareCallError extends Error {
  readonly code: ShareErrorCode;

  constructor(code: ShareErrorCode, message: string) {
    super(message);
    this.code = code;
  }
}
