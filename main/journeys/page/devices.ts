// Runs in the page of an app on a journey: stands in for the camera, the microphone and the place of
// the user, whom a test must not observe.
import type { Clock } from './clock.ts';

/** `allowed` are those that the app may use. */
export function installDevices({ now }: Clock, allowed: string[]): void {
  const { mediaDevices, geolocation } = navigator;

  if (allowed.includes('location')) {
    const tell = (listener: PositionCallback) => {
      const coords = { latitude: 52.52, longitude: 13.405, accuracy: 10 } as GeolocationCoordinates;
      setTimeout(() => listener({ coords, timestamp: now() } as GeolocationPosition));
      return 1;
    };
    Object.assign(geolocation, { getCurrentPosition: tell, watchPosition: tell });
  }

  const listen = (): MediaStreamTrack[] => {
    const context = new AudioContext();
    const output = context.createMediaStreamDestination();
    const tone = new OscillatorNode(context);
    tone.connect(output);
    // Not the tone's own function, which notes a sound that the app makes.
    AudioScheduledSourceNode.prototype.start.call(tone);
    return output.stream.getTracks();
  };
  const look = (): MediaStreamTrack[] => {
    const canvas = document.createElement('canvas');
    [canvas.width, canvas.height] = [640, 480];
    const pen = canvas.getContext('2d');
    const stream = canvas.captureStream();
    if (pen) pen.fillStyle = '#3a7';
    pen?.fillRect(0, 0, canvas.width, canvas.height);
    return stream.getTracks();
  };
  const ask = mediaDevices?.getUserMedia.bind(mediaDevices);
  if (ask)
    mediaDevices.getUserMedia = async (wanted = {}) => {
      const devices = [wanted.audio && 'microphone', wanted.video && 'camera'].filter(Boolean);
      const isAllowed = devices.every((one) => allowed.includes(String(one)));
      if (devices.length === 0 || !isAllowed) return ask(wanted);
      return new MediaStream([...(wanted.audio ? listen() : []), ...(wanted.video ? look() : [])]);
    };
}
