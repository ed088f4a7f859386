/** Valid for every device and LAN action. */
export const DEVICE_PAYLOAD = {
  ...{ host: '127.0.0.1', port: 8099, address: '239.1.2.3', flag: true, data: '', type: 'udp4' },
  ...{ handleId: 'h', browseId: 'b', scanId: 's', sessionId: 's', connId: 'c', name: 'n' },
  ...{ deviceId: 'd', serviceUUID: 's', charUUID: 'c', method: 'GET', udid: '00008030-001a' },
  ...{ mode: 'offer', transport: 'tcp', pin: '0', label: 'l', candidate: { candidate: 'c' } },
};
