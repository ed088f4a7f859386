// Validates a catalog before it is used.
import { z } from 'zod';
import { type CatalogV1, protocolKinds } from './types.ts';

const text = z.string().min(1);
const webAddress = z.url({ protocol: /^https?$/ });
const protocol = z.enum(protocolKinds);
const filter = z.object({
  allow: z.array(z.string()).optional(),
  deny: z.array(z.string()).optional(),
});

const endpoint = z.object({
  protocol,
  baseUrl: webAddress,
  path: z.string(),
  endpointPath: z.string().optional(),
  modelsUrl: webAddress.optional(),
  isDefault: z.boolean().optional(),
});

const provider = z.object({
  id: text,
  name: text,
  label: z.object({ en: text, zh: z.string().optional() }),
  shortName: z.string(),
  color: z.string(),
  region: z.enum(['global', 'china']),
  dashboardUrl: z.string(),
  logo: z.object({ file: z.string(), url: z.string() }).optional(),
  matchers: z.object({
    hosts: z.array(z.string()),
    domains: z.array(z.string()).optional(),
    keyPrefixes: z.array(text).optional(),
  }),
  modelsUrl: webAddress.optional(),
  protocols: z.array(endpoint),
  models: z.array(
    z.object({
      id: text,
      supportedProtocols: z.array(protocol),
      defaultProtocol: protocol,
      endpoints: z.array(endpoint).optional(),
    }),
  ),
  ui: z.object({
    showInOnboarding: z.boolean(),
    legacyId: z.string().optional(),
    orderHint: z.number().optional(),
  }),
  modelFilter: filter.optional(),
  disableDynamicModels: z.boolean().optional(),
  loginEndpoint: z.string().optional(),
});

export const CatalogV1Schema: z.ZodType<CatalogV1> = z.object({
  schema_version: z.string(),
  data_version: z.int(),
  generated_at: z.string(),
  providers: z.array(provider),
  globalModelFilter: filter.optional(),
});

/** Throws if the text is not a valid catalog or has another major version. */
export function parseBundleCatalog(text: string): CatalogV1 {
  const catalog = CatalogV1Schema.parse(JSON.parse(text));
  if (catalog.schema_version.split('.')[0] === '1') return catalog;
  throw new Error(`UNKNOWN_CATALOG: its version is ${catalog.schema_version}`);
}
