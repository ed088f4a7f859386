// Runs a marketplace by itself. README.md describes the settings.
import { renderCaptcha } from './captcha-image.ts';
import { startMarketplaceService } from './service.ts';

const setting = (name: string) => process.env[`MARKETPLACE_${name}`]?.trim() || undefined;

const { origin } = await startMarketplaceService({
  port: Number(setting('PORT') ?? 5310),
  bind: setting('BIND'),
  folder: setting('DATA_DIR') ?? 'marketplace-data',
  publicUrl: setting('PUBLIC_URL')?.replace(/(?<!\/)\/+$/, ''),
  seedDir: setting('SEED_DIR'),
  renderCaptcha: setting('CAPTCHA') === '1' ? renderCaptcha : undefined,
  compat: {
    min_version: setting('MIN_VERSION'),
    recommended_version: setting('RECOMMENDED_VERSION'),
    message: setting('UPGRADE_MESSAGE'),
    upgrade_url: setting('UPGRADE_URL'),
  },
});
console.log(`The marketplace listens on ${origin}`);
