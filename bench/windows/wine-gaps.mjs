// Loaded into every Node that runs under Wine.
import { realpathSync } from 'node:fs';
import { registerHooks } from 'node:module';
import { Socket } from 'node:net';
import { fileURLToPath, pathToFileURL } from 'node:url';

// Wine 8 lacks the options that set keep-alive times, so every `fetch` would fail.
Socket.prototype.setKeepAlive = function () {
  return this;
};

// Wine shows links as plain folders, and Node runs no TypeScript below `node_modules`.
registerHooks({
  resolve(specifier, context, next) {
    const found = next(specifier, context);
    if (!found.url.includes('/node_modules/@kivostrell/')) return found;
    return { ...found, url: pathToFileURL(realpathSync.native(fileURLToPath(found.url))).href };
  },
});
