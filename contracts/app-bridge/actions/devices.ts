// Devices and the local network. Except for the listen servers, replies are a `DeviceActionResult`.
import { z } from 'zod';
import type { ActionDefinitions } from '../action.ts';

const define =
  (...needs: string[]) =>
  <Fields extends z.ZodRawShape, Data extends z.ZodType>(
    description: string,
    fields: Fields,
    data: Data,
  ) => ({
    description,
    payload: z.object(fields),
    reply: z.object({ ok: z.literal(true), data }),
    ...(needs.length > 0 && { needs }),
  });

const text = z.string().min(1).max(1024);
const none = z.null();
const port = z.int().min(1).max(65535);
const bytes = z.instanceof(Uint8Array);
/** Base64 text, bytes, or a list of byte values. */
const data = z.union([z.string(), bytes, z.array(z.int().min(0).max(255))]);
const handle = { handleId: text };
const handleReply = z.object(handle);
const records = z.array(z.record(z.string(), z.unknown()));

export type DevicePayloadBytes = z.output<typeof data>;

const ungated = define();
const topic = { topic: z.string().optional() };

export const handshakeActions = {
  'broker.ready': {
    ...ungated('Sent by the bridge script.', {}, none),
    isAllowedBeforeInstall: true,
  },
  'stream.subscribe': ungated('Has no effect.', topic, none),
  'stream.unsubscribe': ungated('Has no effect.', topic, none),
} satisfies ActionDefinitions;

// ---- USB, HID and serial ----

const deviceFilters = {
  filters: z.array(z.record(z.string(), z.union([z.number(), z.string()]).optional())).optional(),
};
const listed = z.looseObject({ target: z.string(), status: z.enum(['granted', 'seen']) });
const listDevices = (kind: string) =>
  define(kind)(
    `The devices that \`navigator.${kind}\` has offered to this app.`,
    {},
    z.array(listed),
  );
const findDevice = (kind: string) =>
  define(kind)('One entry of that list; never asks the user.', deviceFilters, listed.nullable());

export const deviceListActions = {
  'device.usb.list': listDevices('usb'),
  'device.usb.requestDevice': define('usb')(
    'The first match of that list, if it is granted; never asks the user.',
    deviceFilters,
    z.object({ target: z.string(), snapshot: z.looseObject({}) }).nullable(),
  ),
  'device.hid.list': listDevices('hid'),
  'device.hid.requestDevice': findDevice('hid'),
  'device.serial.list': listDevices('serial'),
  'device.serial.requestPort': findDevice('serial'),
} satisfies ActionDefinitions;

function pageApiOperations(kind: string) {
  const action = define(kind);
  const device = { deviceId: text };
  return {
    choose: action('Asks the user for a device.', deviceFilters, z.unknown()),
    granted: action('The attached devices that the app may open.', {}, z.array(z.unknown())),
    forget: action('Gives a grant up.', device, none),
    open: action(
      'Opens a device.',
      { ...device, options: z.looseObject({}).optional() },
      handleReply,
    ),
    call: action(
      'Runs one method of an open device.',
      { ...handle, method: text, args: z.array(z.unknown()).optional() },
      z.unknown(),
    ),
    close: action('Closes a device.', handle, none),
  };
}

export type PageApiOperations = ReturnType<typeof pageApiOperations>;

/** What `navigator.usb`, `.hid` and `.serial` send, such as "device.serial.open". */
export const pageApiActions: ActionDefinitions = Object.fromEntries(
  ['usb', 'hid', 'serial'].flatMap((kind) =>
    Object.entries(pageApiOperations(kind)).map(([name, one]) => [`device.${kind}.${name}`, one]),
  ),
);

// ---- Bluetooth LE ----

const bluetooth = define('bluetooth');
const uuid = z.union([text, z.int()]);
const bluetoothFilters = z
  .array(
    z.object({
      name: text.optional(),
      namePrefix: text.optional(),
      services: z.array(uuid).optional(),
      manufacturerData: z.array(z.object({ companyIdentifier: z.int() })).optional(),
    }),
  )
  .optional();
const peripheral = { deviceId: text };
const characteristic = { ...peripheral, serviceUUID: uuid, charUUID: uuid };
const flag = <Name extends string>(name: Name) =>
  z.object({ [name]: z.literal(true) } as Record<Name, z.ZodLiteral<true>>);

export const bluetoothActions = {
  'device.bluetooth.requestDevice': bluetooth(
    'Asks the user for a device. Name every service that you will use.',
    {
      filters: bluetoothFilters,
      optionalServices: z.array(uuid).optional(),
      acceptAllDevices: z.boolean().optional(),
    },
    z.looseObject({ deviceId: z.string(), name: z.string() }),
  ),
  'device.bluetooth.scan': bluetooth(
    'Scans for up to 30 s. Events: bluetooth:scan, bluetooth:scanStop.',
    { filters: bluetoothFilters },
    z.object({ scanId: z.string() }),
  ),
  'device.bluetooth.stopScan': bluetooth('Ends a scan.', { scanId: text }, flag('stopped')),
  'device.bluetooth.connect': bluetooth(
    'Connects. Event: bluetooth:disconnect.',
    peripheral,
    flag('connected'),
  ),
  'device.bluetooth.disconnect': bluetooth('Disconnects.', peripheral, flag('disconnected')),
  'device.bluetooth.gatt.getPrimaryService': bluetooth(
    'Checks that the device has a service.',
    { ...peripheral, serviceUUID: uuid },
    z.object({ serviceUUID: uuid }),
  ),
  'device.bluetooth.gatt.read': bluetooth(
    'Reads a characteristic.',
    characteristic,
    z.object({ data: z.array(z.number()) }),
  ),
  'device.bluetooth.gatt.write': define('bluetooth_write')(
    'Writes a characteristic.',
    { ...characteristic, data, withResponse: z.boolean().optional() },
    z.object({ written: z.number() }),
  ),
  'device.bluetooth.gatt.startNotifications': bluetooth(
    'Event: bluetooth:notify.',
    characteristic,
    flag('subscribed'),
  ),
  'device.bluetooth.gatt.stopNotifications': bluetooth(
    'Ends those events.',
    characteristic,
    flag('unsubscribed'),
  ),
  'device.bluetooth.drain': bluetooth('The Bluetooth events since the last call.', {}, records),
} satisfies ActionDefinitions;

// ---- Phones ----

export const phoneActions = {
  'device.android.list': define('phone.android')(
    'The attached Android devices.',
    {},
    z.array(z.object({ serial: z.string(), state: z.string(), model: z.string().optional() })),
  ),
  'device.ios.list': define('phone.ios')('The attached iOS devices.', {}, z.array(z.string())),
  'device.ios.info': define('phone.ios')(
    'Properties such as ProductType and ProductVersion.',
    { udid: z.string().regex(/^[0-9a-f][0-9a-f-]{7,63}$/i) },
    z.record(z.string(), z.string()),
  ),
} satisfies ActionDefinitions;

// ---- Discovery ----

const discover = define('lan_discover');
const advertise = define('lan_advertise');
const serviceType = z.string().regex(/^_?[\w-]{1,63}(\._(tcp|udp))?(\.local\.?)?$/);

export const mdnsActions = {
  'net.mdns.browse': discover(
    'Looks for a type: "http" or "_http._tcp".',
    { type: serviceType },
    handleReply,
  ),
  'net.mdns.snapshot': discover(
    'The services found so far.',
    handle,
    z.array(
      z.object({
        name: z.string(),
        type: z.string(),
        host: z.string().optional(),
        addresses: z.array(z.string()).optional(),
        port: z.number(),
        txt: z.looseObject({}).optional(),
      }),
    ),
  ),
  'net.mdns.stopBrowse': discover('Stops looking.', handle, z.boolean()),
  'net.mdns.publish': advertise(
    'Announces a service.',
    {
      name: z.string().min(1).max(63),
      type: serviceType,
      port,
      txt: z.record(z.string(), z.union([z.string(), z.number(), z.boolean()])).optional(),
    },
    handleReply,
  ),
  'net.mdns.unpublish': advertise('Withdraws it.', handle, z.boolean()),
} satisfies ActionDefinitions;

const searchTiming = {
  mxSeconds: z.number().optional(),
  listenMs: z
    .number()
    .max(2 ** 31 - 1)
    .optional(),
  sendCount: z.number().optional(),
};
const search = z.object({ browseId: z.string() });

export const ssdpActions = {
  'net.ssdp.browse': discover(
    'Starts a UPnP search.',
    { searchTarget: text.regex(/^[^\r\n]*$/).optional(), ...searchTiming },
    search,
  ),
  'net.ssdp.discoverAll': discover('Searches for every UPnP device.', searchTiming, search),
  'net.ssdp.result': discover(
    'Waits for the end of a search.',
    { browseId: text },
    z.array(z.looseObject({ location: z.string(), usn: z.string(), st: z.string() })),
  ),
  'net.ssdp.cancel': discover('Ends a search early.', { browseId: text }, z.boolean()),
} satisfies ActionDefinitions;

// ---- Sockets ----

/** Which of the two an app needs depends on the destination. */
const socket = define('lan_socket', 'local_network');
const broadcast = define('lan_broadcast');
const destination = { host: z.string().min(1).max(255), port };
const connection = {
  ...destination,
  timeoutMs: z.int().min(0).max(600_000).optional(),
  noDelay: z.boolean().optional(),
};

export const tcpActions = {
  'net.tcp.connect': socket('Opens a TCP connection.', connection, handleReply),
  'net.tcp.connectTLS': socket('Not available.', connection, handleReply),
  'net.tcp.send': socket('Sends bytes or base64 text.', { ...handle, data }, none),
  'net.tcp.drain': socket(
    'What has arrived since the last call, as base64. Poll it.',
    handle,
    z.array(z.object({ data: z.string(), ts: z.number() })),
  ),
  'net.tcp.setNoDelay': socket(
    'Sends small writes at once.',
    { ...handle, flag: z.boolean() },
    none,
  ),
  'net.tcp.isAlive': socket(
    'False once the peer has closed; drain once more.',
    handle,
    z.boolean(),
  ),
  'net.tcp.halfClose': socket('Ends the sending side.', handle, none),
  'net.tcp.close': socket('Closes the connection.', handle, none),
} satisfies ActionDefinitions;

export const udpActions = {
  'net.udp.createSocket': socket(
    'Creates a UDP socket.',
    { type: z.enum(['udp4', 'udp6']).optional(), reuseAddr: z.boolean().optional() },
    handleReply,
  ),
  'net.udp.bind': socket(
    'Receives on a port; 0 takes a free one.',
    { ...handle, port: z.int().min(0).max(65535), address: text.optional() },
    z.object({ port: z.number() }),
  ),
  'net.udp.send': socket(
    'Sends bytes or base64 text.',
    { ...handle, ...destination, data },
    z.number(),
  ),
  'net.udp.setBroadcast': broadcast(
    'Also needs lan_socket.',
    { ...handle, flag: z.boolean() },
    none,
  ),
  'net.udp.addMembership': broadcast(
    'Joins a multicast group. Also needs lan_socket.',
    { ...handle, address: text, interfaceAddress: text.optional() },
    none,
  ),
  'net.udp.drain': socket(
    'The datagrams since the last call, as base64. Poll it.',
    handle,
    z.array(
      z.object({
        msg: z.string(),
        rinfo: z.object({ address: z.string(), port: z.number() }),
        ts: z.number(),
      }),
    ),
  ),
  'net.udp.close': socket('Closes the socket.', handle, none),
} satisfies ActionDefinitions;

// ---- WebRTC ----

const rtc = define('webrtc_lan');
const session = { sessionId: text };
export const rtcDescription = z.object({
  type: z.enum(['offer', 'answer']),
  sdp: z.string().max(65_536),
});

export const rtcActions = {
  'rtc.session.create': rtc(
    'An offer waits at `signalingPort`; an answer joins `tcpTarget`, or over mDNS the offer with the same `peer`. Events: rtc:connectionstate, rtc:ice, rtc:datachannel, rtc:channelOpen, rtc:message, rtc:channelClose, rtc:backpressure, rtc:backpressureRelieved, rtc:error.',
    {
      mode: z.enum(['offer', 'answer']),
      transport: z.enum(['mdns', 'tcp', 'mdns+tcp']),
      peer: z.string().min(1).max(63).optional(),
      tcpTarget: z.object(destination).optional(),
    },
    z.object({
      sessionId: z.string(),
      pin: z.string(),
      pinExpiresAt: z.number(),
      signalingPort: z.number().optional(),
    }),
  ),
  'rtc.session.verifyPin': rtc(
    "No data flows until the session's PIN is given back, within 60 s.",
    { ...session, pin: text },
    z.object({ verified: z.literal(true), warn: z.string().optional() }),
  ),
  'rtc.session.exchangeSDP': rtc(
    "For your own signaling: takes the peer's description and returns the local one.",
    { ...session, description: rtcDescription.optional() },
    rtcDescription.nullable(),
  ),
  'rtc.session.exchangeICE': rtc(
    "Takes one of the peer's candidates.",
    { ...session, candidate: z.object({ candidate: text, sdpMid: z.string().nullish() }) },
    none,
  ),
  'rtc.session.list': rtc("The app's sessions.", {}, records),
  'rtc.session.drain': rtc("The session's events since the last call.", session, records),
  'rtc.session.destroy': rtc('Ends a session.', session, none),
  'rtc.dataChannel.open': rtc(
    'Opens a channel.',
    { ...session, label: text, ordered: z.boolean().optional() },
    z.object({ ...session, ...handle, label: z.string() }),
  ),
  'rtc.dataChannel.send': rtc(
    'Sends bytes or base64 text, in messages of at most 60 KiB.',
    { ...session, ...handle, data },
    z.object({ queued: z.number(), chunks: z.number() }),
  ),
  'rtc.dataChannel.close': rtc('Closes a channel.', { ...session, ...handle }, none),
  'rtc.media.audio': rtc('Not available.', {}, none),
  'rtc.media.video': rtc('Not available.', {}, none),
  'rtc.media.screenShare': define('webrtc_screen')('Not available.', {}, none),
} satisfies ActionDefinitions;

/** Everything behind the device broker's keys. */
export const brokerActions = {
  ...deviceListActions,
  ...bluetoothActions,
  ...phoneActions,
  ...mdnsActions,
  ...ssdpActions,
  ...tcpActions,
  ...udpActions,
  ...rtcActions,
};

/** The broker actions that are members of `kivostrell` too, under the same name. */
export const DEVICE_MEMBERS = Object.keys(brokerActions).filter(
  (action) => !/^(rtc\.media\.|net\.tcp\.connectTLS)/.test(action),
);

// ---- Listen servers ----

const needs = ['lan_listen'];
const peer = { port, connId: text };

export const listenActions = {
  'ws.listen': {
    description: "Accepts WebSockets from the LAN on one of the manifest's `listen_ports`.",
    payload: z.object({ port, path: text.optional() }),
    reply: z.object({ port: z.number() }),
    needs,
  },
  'ws.listen.send': {
    description: 'Sends bytes, text, or anything else as JSON.',
    payload: z.object({ ...peer, data: z.unknown() }),
    reply: z.literal(true),
    needs,
  },
  'ws.listen.close_conn': {
    description: 'Closes one connection.',
    payload: z.object(peer),
    reply: z.literal(true),
    needs,
  },
  'ws.listen.stop': {
    description: 'Stops the server and closes its connections.',
    payload: z.object({ port }),
    reply: z.literal(true),
    needs,
  },
} satisfies ActionDefinitions;
