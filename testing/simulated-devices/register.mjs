// With `--import`, puts simulated devices in the place of the native USB and HID libraries.
import { registerHooks } from 'node:module';

const url = new URL('./libraries.mjs', import.meta.url).href;

registerHooks({
  resolve: (specifier, context, next) =>
    specifier === 'usb' || specifier === 'node-hid'
      ? { url, shortCircuit: true }
      : next(specifier, context),
});
