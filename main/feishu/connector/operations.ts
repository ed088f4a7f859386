// Everything that the app bridge's `connectors.feishu.*` actions call.
export * from './binding.ts';
export { probeFeishuConnectorCapabilities } from './capability-probes.ts';
export * from './contacts.ts';
export * from './diagnostics.ts';
export * from './messaging.ts';
export { feishuConnectorOpenapiRequest } from './openapi-proxy.ts';
export * from './permissions.ts';
