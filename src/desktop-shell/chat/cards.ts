// Messages that consist of one marker and stand for a card.
import { type ComponentType, lazy } from 'react';
import { parseJson } from '../../../contracts/markers/grammar.ts';
import { isRecord } from '../../../contracts/records.ts';

export interface CardProps {
  /** The marker's JSON text. */
  data: string;
  messageId: string;
}

const gateCard = (name: 'ConfirmCard' | 'PermissionCard' | 'InputCard' | 'PlanCard') =>
  lazy(async () => ({ default: (await import('./gates/GateCard.tsx'))[name] }));

/** By the engine's kind of marker. A kind without a row here draws nothing. */
const engineCards: Record<string, ComponentType<CardProps>> = {
  ERROR: lazy(() => import('./renderers/ErrorCard.tsx')),
  CONFIRM: gateCard('ConfirmCard'),
  PERMISSION: gateCard('PermissionCard'),
  INPUT_REQUEST: gateCard('InputCard'),
  PLAN: gateCard('PlanCard'),
  WARNING: lazy(() => import('./renderers/WarningCard.tsx')),
};

export interface CardMarker {
  /** Missing while the program has no such card. */
  Card?: ComponentType<CardProps>;
  data: string;
}

const engineMarker = /^<!--KIVOAGENT_(\w+):([\s\S]+)-->$/;
const shellMarker =
  /^<!--(?:SETUP_(?:APIKEY_DONE|COBBELT|SUCCESS)|IM_TIPS:(?:feishu|wechat)|KIVO_FEEDBACK_SENT|(?:KIVO_BUG_REPORT|UPDATE_DIFF|SETUP_INSTALL|SETUP_CONFIGURING):.+)-->$/;

/** Nothing for a text. */
export function readCard(content: string): CardMarker | undefined {
  const marker = content.trim();
  if (!marker.startsWith('<!--')) return undefined;
  const [, kind = '', data = ''] = engineMarker.exec(marker) ?? [];
  if (kind) return { Card: engineCards[kind], data };
  return shellMarker.test(marker) ? { data: '' } : undefined;
}

/** The payload of an engine's marker of this kind, or nothing for any other message. */
export function readPayload<Data>(kind: string, content = ''): Data | undefined {
  const start = `<!--KIVOAGENT_${kind}:`;
  if (!content.startsWith(start)) return undefined;
  return parsePayload(content.trimEnd().slice(start.length, -'-->'.length));
}

/** Nothing for a damaged payload. */
export function parsePayload<Data>(json: string): Data | undefined {
  const data = parseJson(json);
  return isRecord(data) ? (data as Data) : undefined;
}
