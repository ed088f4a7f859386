// What the browser lets an app's page do, the same wherever the page is shown.

const own = 'kivostrell: blob:';
const directives = [
  // Code comes from the app's own folder and the libraries of the desktop, never from elsewhere.
  `default-src 'self' ${own} data:`,
  `script-src 'self' 'unsafe-inline' 'wasm-unsafe-eval' ${own}`,
  `worker-src 'self' ${own}`,
  `style-src 'self' 'unsafe-inline' ${own}`,
  `img-src * ${own} data:`,
  `media-src * ${own} data:`,
  `font-src * ${own} data:`,
  `connect-src * ${own} data: ws: wss:`,
  "object-src 'none'",
  "base-uri 'self'",
];

const policy = directives.join('; ');

export const buildAppCspMeta = () =>
  `<meta http-equiv="Content-Security-Policy" content="${policy}">`;

/** The same as the value of a response's header. */
export const buildAppCspHeader = () => policy;

/** Capability → what a frame must be allowed for it. */
export const CAPABILITY_IFRAME_ALLOW: Readonly<Record<string, string>> = {
  microphone: 'microphone',
  camera: 'camera',
  media_capture: 'display-capture',
  location: 'geolocation',
  clipboard: 'clipboard-read; clipboard-write',
  fullscreen: 'fullscreen',
  audio: 'autoplay',
  usb: 'usb',
  serial: 'serial',
  hid: 'hid',
  bluetooth: 'bluetooth',
};
