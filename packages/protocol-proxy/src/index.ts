export { type Answer, type AskOptions, ask, type Fetch, isTimeout } from './ask.ts';
export { type DetectionResult, detectProtocol } from './detect.ts';
export { endpointUrl } from './endpoint-url.ts';
export { ProtocolProxyError, type ProtocolProxyErrorCode } from './error.ts';
export { isLocalHost } from './local-host.ts';
export { fetchModels, type ModelInfo } from './model-list.ts';
export { type NormalizeResult, normalizeBaseUrl } from './normalize.ts';
export * from './protocols.ts';
