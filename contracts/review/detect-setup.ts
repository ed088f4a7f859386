// Derives from an app's code what it needs from outside: web services, secrets and its database.

interface DetectedService {
  name: string;
  url: string;
  required: true;
}

interface DetectedSecret {
  key: string;
  label: { en: string; 'zh-CN': string };
  type: 'string';
  sensitive: true;
  required: true;
}

const dummyOrigin = 'https://app.invalid';

export function autoDetectSetup(html: string): {
  services: DetectedService[];
  config_fields: DetectedSecret[];
} {
  const services = findWebServices(html);
  if (/kivostrell\.db\.(?:exec|query)/.test(html)) {
    services.push({ name: 'SQLite', url: 'local', required: true });
  }
  return { services, config_fields: findSecrets(html) };
}

function findWebServices(html: string): DetectedService[] {
  if (!/fetch\(|new WebSocket|EventSource\(/.test(html)) return [];
  const services = new Map<string, DetectedService>();
  const calls = html.matchAll(/(?:fetch|WebSocket|EventSource)\(\s*['"`]([^'"`\s]+)/g);
  for (const [, literal = ''] of calls) {
    if (!URL.canParse(literal, dummyOrigin)) continue;
    const { origin, hostname } = new URL(literal, dummyOrigin);
    if (origin === dummyOrigin || origin === 'null') continue;
    services.set(origin, { name: hostname, url: origin, required: true });
  }
  return [...services.values()];
}

function findSecrets(html: string): DetectedSecret[] {
  const calls = html.matchAll(/kivostrell\.auth\.[gs]etSecret\(\s*['"`]([^'"`]+)/g);
  return [...new Set(Array.from(calls, ([, key = '']) => key))].map((key) => ({
    key,
    label: { en: key.replaceAll('_', ' '), 'zh-CN': key },
    type: 'string',
    sensitive: true,
    required: true,
  }));
}
