import { messageOf } from '../../../contracts/message-of.ts';

export const NO_CREDENTIAL_TEXT =
  '没有可用的飞书 app_id/app_secret；请先完成 Desktop 飞书连接器绑定或启动。';

export const failure = (error: string) => ({ ok: false as const, error });

/** A failed request, labelled with its operation. */
export const failureOf = (label: string) => (error: unknown) =>
  failure(`${label}: ${messageOf(error)}`);
