// The documents that an authoring agent can load by name.

interface AuthoringGuide {
  id: string;
  title: string;
  /** The name under which the agent's document tool requests it. */
  toolName: string;
  /** Its path in a workspace prompt bundle; empty if it is built into the engine. */
  bundlePath: string;
  /** Its path in the legacy flat layout. */
  legacyPath?: string;
  type: 'doc' | 'data';
  description: string;
  source: 'authoring' | 'bundled';
  bundleOnly?: true;
}

const AUTHORING_GUIDE_REGISTRY: readonly AuthoringGuide[] = [
  {
    id: 'design-guide',
    title: 'DESIGN.md',
    toolName: 'DESIGN_GUIDE',
    bundlePath: 'prompts/DESIGN.md',
    legacyPath: 'design-guide.md',
    type: 'doc',
    description: 'KivoStrell generated-app DESIGN.md contract',
    source: 'authoring',
  },
  {
    id: 'ux-design-data',
    title: 'UX Design Data Index',
    toolName: 'UX_DESIGN_DATA',
    bundlePath: 'devedide-guides/UX_DESIGN_DATA.md',
    legacyPath: 'ux-design-data.md',
    type: 'doc',
    description: 'UX data index pointing into ux-data/ CSV files',
    source: 'authoring',
  },
  {
    id: 'sandbox-capabilities',
    title: 'Sandbox Capabilities',
    toolName: 'SANDBOX_CAPABILITIES',
    bundlePath: 'devedide-guides/SANDBOX_CAPABILITIES.md',
    legacyPath: 'sandbox-capabilities.md',
    type: 'doc',
    description: 'KivoApp sandbox API reference (what works, what is blocked)',
    source: 'authoring',
  },
  {
    id: 'system-capabilities',
    title: 'System Capabilities',
    toolName: 'SYSTEM_CAPABILITIES',
    bundlePath: 'devedide-guides/SYSTEM_CAPABILITIES.md',
    legacyPath: 'system-capabilities.md',
    type: 'doc',
    description: 'System-level capabilities + marker protocol reference',
    source: 'authoring',
  },
  {
    id: 'critical-rules',
    title: 'Critical Rules',
    toolName: 'CRITICAL_RULES',
    bundlePath: 'devedide-guides/CRITICAL_RULES.md',
    legacyPath: 'critical-rules.md',
    type: 'doc',
    description: 'Mandatory rules for KivoApp structure and compliance',
    source: 'authoring',
  },
  {
    id: 'agent-client-sdk',
    title: 'Agent Client SDK',
    toolName: 'AGENT_CLIENT_SDK',
    bundlePath: 'devedide-guides/AGENT_CLIENT_SDK.md',
    type: 'doc',
    description: 'Embed an LLM chat surface (ChatPanel/useKivoAgent) inside a kivoapp',
    source: 'authoring',
  },
  {
    id: 'curated-libs',
    title: 'Curated Libraries',
    toolName: 'CURATED_LIBS',
    bundlePath: 'devedide-guides/CURATED_LIBS.md',
    legacyPath: 'curated-libs.md',
    type: 'doc',
    description: 'NPM libs + CDN index (animation, charts, network, etc.)',
    source: 'authoring',
  },
  {
    id: 'ux-colors',
    title: 'UX Colors',
    toolName: 'UX_COLORS',
    bundlePath: 'devedide-guides/ux-data/colors.csv',
    legacyPath: 'ux-data/colors.csv',
    type: 'data',
    description: 'Color palette data (name, hex, mood)',
    source: 'authoring',
  },
  {
    id: 'ux-typography',
    title: 'UX Typography',
    toolName: 'UX_TYPOGRAPHY',
    bundlePath: 'devedide-guides/ux-data/typography.csv',
    legacyPath: 'ux-data/typography.csv',
    type: 'data',
    description: 'Typography data (family, weight, usage)',
    source: 'authoring',
  },
  {
    id: 'ux-icons',
    title: 'UX Icons',
    toolName: 'UX_ICONS',
    bundlePath: 'devedide-guides/ux-data/icons.csv',
    legacyPath: 'ux-data/icons.csv',
    type: 'data',
    description: 'Icon data (name, glyph, category)',
    source: 'authoring',
  },
  {
    id: 'ux-charts',
    title: 'UX Charts',
    toolName: 'UX_CHARTS',
    bundlePath: 'devedide-guides/ux-data/charts.csv',
    legacyPath: 'ux-data/charts.csv',
    type: 'data',
    description: 'Chart type data',
    source: 'authoring',
  },
  {
    id: 'ux-styles',
    title: 'UX Styles',
    toolName: 'UX_STYLES',
    bundlePath: 'devedide-guides/ux-data/styles.csv',
    legacyPath: 'ux-data/styles.csv',
    type: 'data',
    description: 'Style/theme data',
    source: 'authoring',
  },
  {
    id: 'ux-products',
    title: 'UX Products',
    toolName: 'UX_PRODUCTS',
    bundlePath: 'devedide-guides/ux-data/products.csv',
    legacyPath: 'ux-data/products.csv',
    type: 'data',
    description: 'Reference product data',
    source: 'authoring',
  },
  {
    id: 'ux-design',
    title: 'UX Design Patterns',
    toolName: 'UX_DESIGN',
    bundlePath: 'devedide-guides/ux-data/design.csv',
    legacyPath: 'ux-data/design.csv',
    type: 'data',
    description: 'Design patterns data (large file, use when design-guide is not enough)',
    source: 'authoring',
  },
  {
    id: 'verifier-prompt',
    title: 'Verifier Prompt',
    toolName: 'VERIFIER_PROMPT',
    bundlePath: 'patterns/verifier-prompt.md',
    type: 'doc',
    description: 'Adversarial Verifier sub-agent persona + spawn template',
    source: 'authoring',
    bundleOnly: true,
  },
  {
    id: 'app-index-schema',
    title: 'App Index Schema',
    toolName: 'APP_INDEX_SCHEMA',
    bundlePath: 'devedide-guides/APP_INDEX_SCHEMA.md',
    type: 'doc',
    description: 'V10 Layer 1 App Memory index schema',
    source: 'authoring',
    bundleOnly: true,
  },
  {
    id: 'topic-schema',
    title: 'Topic Schema',
    toolName: 'TOPIC_SCHEMA',
    bundlePath: 'devedide-guides/TOPIC_SCHEMA.md',
    type: 'doc',
    description: 'V10 user-preferences topic schema + PII scrub rules',
    source: 'authoring',
    bundleOnly: true,
  },
  {
    id: 'kivoagent-enhanced',
    title: 'KivoAgent Enhanced',
    toolName: 'KIVOAGENT_ENHANCED',
    bundlePath: '',
    type: 'doc',
    description: 'Enhanced capabilities guide (browser, office, exec, image, search)',
    source: 'bundled',
  },
  {
    id: 'browser-tools',
    title: 'Browser Tools',
    toolName: 'BROWSER_TOOLS',
    bundlePath: '',
    type: 'doc',
    description: 'Advanced browser automation actions reference',
    source: 'bundled',
  },
];

export function findGuideByToolName(toolName: string): AuthoringGuide | undefined {
  return AUTHORING_GUIDE_REGISTRY.find((guide) => guide.toolName === toolName);
}

export function findGuideById(id: string): AuthoringGuide | undefined {
  return AUTHORING_GUIDE_REGISTRY.find((guide) => guide.id === id);
}

export function listGuideToolNames(): string[] {
  return AUTHORING_GUIDE_REGISTRY.map((guide) => guide.toolName);
}

export function listGuideIds(): string[] {
  return AUTHORING_GUIDE_REGISTRY.map((guide) => guide.id);
}

export function listAuthoringGuides(): AuthoringGuide[] {
  return AUTHORING_GUIDE_REGISTRY.filter((guide) => guide.source === 'authoring');
}
