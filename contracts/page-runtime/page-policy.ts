// The content security policy of app pages, the same in every host.

const own = 'kivostrell: blob:';
const directives = [
  // Code comes from the app's own folder and the libraries of the desktop, never from elsewhere.
  `default-src 'self' ${own} data:`,
  // The packages of a manifest's `dependencies` are imported from data URLs.
  `script-src 'self' 'unsafe-inline' 'wasm-unsafe-eval' ${own} data:`,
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

/** The policy as a response header value. */
export const buildAppCspHeader = () => policy;

/** Maps a capability to the iframe `allow` features that it needs. */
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
