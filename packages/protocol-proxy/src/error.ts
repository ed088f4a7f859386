export type ProtocolProxyErrorCode =
  | 'NORMALIZE_FAILED'
  | 'DETECT_FAILED'
  | 'TRANSCODE_UNSUPPORTED'
  | 'STREAMING_PARSE'
  | 'FETCH_MODELS'
  | 'CONNECTION_FAILED'
  | 'SIDECAR_BIND'
  | 'UNKNOWN';

export class ProtocolProxyError extends Error {
  readonly code: ProtocolProxyErrorCode;

  constructor(message: string, code: ProtocolProxyErrorCode, options?: ErrorOptions) {
    super(message, options);
    this.name = 'ProtocolProxyError';
    this.code = code;
  }
}
