// Which routes lead to the makers' own model relay.

/** A setting of the build. */
export const OFFICIAL_API_HOST = 'api.kivostrell.example';

/** Compares the host itself: another name may begin with it. */
export const isOfficialChannelBaseUrl = (baseUrl: string | null | undefined): boolean =>
  URL.parse(baseUrl ?? '')?.hostname === OFFICIAL_API_HOST;
