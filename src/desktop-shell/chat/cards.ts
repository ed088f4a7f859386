// Messages that consist of a single marker and render as a card.
import { type ComponentType, lazy } from 'react';
import { parseJson } from '../../../contracts/markers/grammar.ts';
import { isRecord } from '../../../contracts/records.ts';
import type { CardKind } from '../../bridge/markers.ts';

export interface CardProps {
  /** The marker's JSON text. */
  data: string;
  messageId: string;
}

const gateCard = (name: 'ConfirmCard' | 'PermissionCard' | 'InputCard' | 'PlanCard') =>
  lazy(async () => ({ default: (await import('./gates/GateCard.tsx'))[name] }));

/** Cards by engine marker kind. The kind of a newer version renders nothing. */
const engineCards: Record<string, ComponentType<CardProps>> = {
  ERROR: lazy(() => import('./renderers/ErrorCard.tsx')),
  APP_REJECTED: lazy(() => import('./renderers/AppRejectedCard.tsx')),
  CONFIRM: gateCard('ConfirmCard'),
  PERMISSION: gateCard('PermissionCard'),
  INPUT_REQUEST: gateCard('InputCard'),
  PLAN: gateCard('PlanCard'),
  WARNING: lazy(() => import('./renderers/WarningCard.tsx')),
  ACTION_OFFER: lazy(() => import('./renderers/ActionOfferRow.tsx')),
  ASSET: lazy(() => import('./renderers/AssetCard.tsx')),
  RUNTIME_INSTALL: lazy(() => import('./renderers/RuntimeInstallCard.tsx')),
} satisfies Record<CardKind, unknown>;

const setupCard = (
  name: Extract<keyof typeof import('./renderers/SetupCards.tsx'), `${string}Bubble`>,
) =>
  lazy<ComponentType<CardProps>>(async () => ({
    default: (await import('./renderers/SetupCards.tsx'))[name],
  }));

const feedbackCard = (name: 'FeedbackPreviewBubble' | 'FeedbackSentBubble') =>
  lazy<ComponentType<CardProps>>(async () => ({
    default: (await import('./renderers/FeedbackCards.tsx'))[name],
  }));

/** Cards by the name of a shell marker. */
const shellCards: Record<string, ComponentType<CardProps>> = {
  UPDATE_DIFF: lazy(() => import('./renderers/UpdateDiffCard.tsx')),
  KIVO_BUG_REPORT: feedbackCard('FeedbackPreviewBubble'),
  KIVO_FEEDBACK_SENT: feedbackCard('FeedbackSentBubble'),
  IM_TIPS: lazy(() => import('./renderers/ImTipsBubble.tsx')),
  SETUP_APIKEY_DONE: setupCard('SetupApiKeyDoneBubble'),
  SETUP_CONFIGURING: setupCard('SetupConfiguringBubble'),
  SETUP_INSTALL: setupCard('SetupInstallBubble'),
  SETUP_SUCCESS: setupCard('SetupSuccessBubble'),
  SETUP_COBBELT: setupCard('CobbeltSetupBubble'),
};

export interface CardMarker {
  /** Undefined for a known marker that has no card component. */
  Card?: ComponentType<CardProps>;
  data: string;
}

const engineMarker = /^<!--KIVOAGENT_(\w+):([\s\S]+)-->$/;
const shellMarker = /^<!--(\w+)(?::(.+))?-->$/;

/** Returns undefined for an ordinary text message. */
export function readCard(content: string): CardMarker | undefined {
  const marker = content.trim();
  if (!marker.startsWith('<!--')) return undefined;
  const [, kind = '', data = ''] = engineMarker.exec(marker) ?? [];
  if (kind) return { Card: engineCards[kind], data };
  const [, name = '', payload = ''] = shellMarker.exec(marker) ?? [];
  if (!Object.hasOwn(shellCards, name)) return undefined;
  if (name === 'UPDATE_DIFF' && !parsePayload(payload)) return undefined;
  return { Card: shellCards[name], data: payload };
}

/** The payload of an engine marker of this kind, or undefined for any other message. */
export function readPayload<Data>(kind: CardKind | 'FILE', content = ''): Data | undefined {
  const start = `<!--KIVOAGENT_${kind}:`;
  if (!content.startsWith(start)) return undefined;
  return parsePayload(content.trimEnd().slice(start.length, -'-->'.length));
}

/** Returns undefined for a malformed payload. */
export function parsePayload<Data>(json: string): Data | undefined {
  const data = parseJson(json);
  return isRecord(data) ? (data as Data) : undefined;
}
