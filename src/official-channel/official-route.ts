// Recognises routes to the official model relay.

/** A build-time setting. */
export const OFFICIAL_API_HOST = 'api.kivostrell.example';

/** Compares the whole host name: a prefix match would accept look-alike hosts. */
export const isOfficialChannelBaseUrl = (baseUrl: string | null | undefined): boolean =>
  URL.parse(baseUrl ?? '')?.hostname === OFFICIAL_API_HOST;
