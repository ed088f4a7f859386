import { call, value } from './rows.ts';

export interface OfficialRequestInput {
  base: string;
  path: string;
  method: 'GET' | 'POST';
  body?: unknown;
  token?: string;
}

/** `ok` means that the service responded, with any status. */
export type OfficialResponse =
  | { ok: true; data: { status: number; text: string } }
  | { ok: false; error: { code: string; message: string } };

export interface OfficialCalls {
  'official:request': (input: OfficialRequestInput) => OfficialResponse;
}

declare module './index.ts' {
  interface Calls extends OfficialCalls {}
}

export const officialApi = {
  officialOrigin: value('officialOrigin'),
  officialRequest: call('official:request'),
};
