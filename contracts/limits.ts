/** The size limit of an app's page, and of any file that the agent writes. */
export const MAX_PAGE_BYTES = 10 * 1024 * 1024;

/** An app's database rejects writes beyond this size. */
export const DB_MAX_QUOTA_BYTES = 500 * 1024 * 1024;

/**
 * Per-app resource limits. In the host lists, an entry starting with "." matches a host name's
 * suffix, any other entry its prefix.
 */
export const RESOURCE_LIMITS = {
  INVOKE_RATE_PER_SEC: 100,
  INVOKE_BURST_MAX: 200,
  APP_COMM_RATE_PER_SEC: 20,
  APP_COMM_MAX_PAYLOAD: 256 * 1024,
  NOTIFICATION_RATE_PER_MIN: 10,
  BACKGROUND_TASK_MIN_INTERVAL_SEC: 60,
  BACKGROUND_TASK_MAX_ACTIVE: 5,
  BACKGROUND_TASK_TIMEOUT_SEC: 300,
  /** Link-local addresses and cloud metadata services, refused whatever an app declares. */
  NETWORK_ALWAYS_BLOCKED: ['169.254.', 'metadata.google.internal'],
  NETWORK_BLOCKED_LOCALHOST: ['localhost', '.localhost', '127.', '0.0.0.0', '::1', '[::1]'],
  NETWORK_BLOCKED_PRIVATE_LAN: [
    '10.',
    ...Array.from({ length: 16 }, (_, index) => `172.${16 + index}.`),
    '192.168.',
    '.local',
  ],
  WS_MAX_LISTEN_PORTS: 4,
  WS_MAX_INBOUND_CONNECTIONS: 32,
  WS_MAX_MESSAGE_BYTES: 8 * 1024 * 1024,
} as const;

/** A query on an app's database returns at most this many rows. */
export const DB_MAX_QUERY_ROWS = 50_000;
