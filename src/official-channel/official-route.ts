// The official channel: the makers' model relay, reached with a login instead of an API key.
import { isOnOfficialHost } from '../../contracts/official-host.ts';
import { desktopAPI } from '../desktop-api.ts';
import { readRouteValue } from '../store/ui/route-values.ts';

export const OFFICIAL_PROVIDER_ID = 'kivostrell-official';
export const OFFICIAL_MODELS = ['deepseek-v4-flash', 'deepseek-v4-pro'] as const;
export const OFFICIAL_MODEL = OFFICIAL_MODELS[0];
export type OfficialModel = (typeof OFFICIAL_MODELS)[number];

export const isOfficialModel = (value: unknown): value is OfficialModel =>
  OFFICIAL_MODELS.some((model) => model === value);

/** Empty when no official service is set. */
export const getOfficialOrigin = (): string => desktopAPI()?.officialOrigin ?? '';

export const isOfficialChannelBaseUrl = (baseUrl: string | null | undefined): boolean =>
  isOnOfficialHost(baseUrl ?? '', getOfficialOrigin());

/** A route saved on the "Official Key" tab can use the same host, but is not the trial. */
export const isOfficialTrialChannel = (configMode: string | null, baseUrl: string | null) =>
  configMode !== 'official' && isOfficialChannelBaseUrl(baseUrl);

export const isTrialChannelLive = (): boolean =>
  isOfficialTrialChannel(
    readRouteValue('kivoagent-config-mode'),
    readRouteValue('kivoagent-base-url'),
  );
