import type { Outcome } from './outcome.ts';

export interface Scenario {
  name: string;
  /** The preset's folder, if it differs from the name. */
  preset?: string;
  /** Completes `KIVOSTRELL_SMOKE_SKIP_`. */
  skipSuffix: string;
  /** Judges what a passing page reported, and words the result. */
  check(detail: Outcome['detail']): { passes: boolean; text: string };
}

const verdict = (passes: boolean, passText: string, failText: string) => ({
  passes,
  text: passes ? passText : failText,
});
const isWholeBetween = (value: number, low: number, high: number) =>
  Number.isInteger(value) && value >= low && value <= high;

export const SCENARIOS: Scenario[] = [
  {
    name: 'arduino-temp',
    skipSuffix: 'ARDUINO',
    check: ({ temp }) =>
      verdict(temp >= 10 && temp <= 40, `temp=${temp}°C`, `temp=${temp} out of 10-40 range`),
  },
  {
    name: 'ch340-echo',
    skipSuffix: 'CH340',
    check: ({ rttMs }) =>
      verdict(isWholeBetween(rttMs, 0, 499), `rtt=${rttMs}ms`, `rtt=${rttMs}ms (>= 500)`),
  },
  {
    name: 'hid-keypress',
    skipSuffix: 'HID',
    check: ({ keydown }) => verdict(!!keydown?.code, `code=${keydown?.code}`, 'no key code'),
  },
  {
    name: 'mdns-chromecast',
    skipSuffix: 'MDNS',
    check: ({ services = [] }) =>
      verdict(services.length > 0, `services=${services.length}`, 'no _googlecast._tcp services'),
  },
  {
    name: 'udp-echo',
    skipSuffix: 'UDP',
    check: ({ bytes, match, rttMs }) =>
      verdict(
        bytes === 1024 && match === true && isWholeBetween(rttMs, 0, 99),
        `rtt=${rttMs}ms`,
        `b=${bytes} m=${match} r=${rttMs}`,
      ),
  },
  {
    name: 'tcp-mqtt',
    skipSuffix: 'MQTT',
    check: ({ connAck }) => verdict(connAck === true, 'CONNACK 1883', 'no CONNACK'),
  },
  {
    name: 'android-list',
    skipSuffix: 'ANDROID',
    check: ({ devices = [] }) =>
      verdict(devices.length > 0, `devices=${devices.length}`, 'no ADB devices'),
  },
  {
    name: 'ios-list-info',
    skipSuffix: 'IOS',
    check: ({ info }) =>
      verdict(
        /^iP/.test(info?.ProductType),
        `ProductType=${info?.ProductType}`,
        'no ProductType (trust dialog? AMDS?)',
      ),
  },
  {
    name: 'webrtc-datachannel',
    preset: 'webrtc-dc',
    skipSuffix: 'WEBRTC',
    check: ({ bytesTransferred: bytes, durationSec: seconds }) =>
      verdict(
        isWholeBetween(bytes, 10 * 2 ** 20, Infinity) && seconds < 60,
        `10MB in ${seconds}s`,
        `b=${bytes} s=${seconds}`,
      ),
  },
  {
    name: 'ble-heartrate',
    skipSuffix: 'BLE',
    check: ({ bpm }) =>
      verdict(isWholeBetween(bpm, 30, 220), `bpm=${bpm}`, `bpm=${bpm} out of range`),
  },
];
