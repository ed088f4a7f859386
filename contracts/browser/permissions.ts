/** What a browser-style app must declare for the sites in its tabs to get each permission. */
export const CAPABILITY_OF_PERMISSION: Readonly<Record<string, string>> = {
  media: 'media_capture',
  microphone: 'microphone',
  camera: 'camera',
  'display-capture': 'media_capture',
  geolocation: 'geolocation',
  notifications: 'notifications',
  push: 'notifications',
  midi: 'midi',
  midiSysex: 'midi',
  fullscreen: 'fullscreen',
  'clipboard-read': 'clipboard-read',
  'clipboard-write': 'clipboard-write',
};
