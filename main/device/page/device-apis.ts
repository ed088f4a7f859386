// biome-ignore lint/suspicious/noExplicitAny: arguments and replies are the page's own, untyped
type Untyped = any;

/**
 * Replaces `navigator.usb`, `.hid` and `.serial` in the page's own world with ones that call the
 * device broker. Sent as source text: no imports or outer variables.
 */
export function installDeviceApis(): void {
  // A web site that an app's view ends up on has no bridge.
  if (!/\.(invalid|(kivoshell|kivostrell|quarnstrell)\.localhost)$/.test(location.hostname)) return;
  const errorNames: Record<string, string> = {
    CAPABILITY_MISSING: 'SecurityError',
    USER_DENIED: 'SecurityError',
    NOT_IMPLEMENTED: 'NotSupportedError',
    DEVICE_GONE: 'NotFoundError',
    UNKNOWN_HANDLE: 'InvalidStateError',
  };
  const watchIntervalMs = 2000;

  async function invoke(kind: string, operation: string, payload: object): Promise<Untyped> {
    const reply = await (window as Untyped).kivostrell.invoke(
      `device.${kind}.${operation}`,
      payload,
    );
    if (reply.ok) return reply.data;
    throw new DOMException(reply.hint, errorNames[reply.code] ?? 'NetworkError');
  }

  const toView = (bytes: Uint8Array) => new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
  function withPlainBytes(value: unknown): unknown {
    if (value instanceof ArrayBuffer) return new Uint8Array(value);
    if (!ArrayBuffer.isView(value)) return value;
    return new Uint8Array(value.buffer, value.byteOffset, value.byteLength).slice();
  }

  /** What the three kinds share. `device` is the object that the page gets. */
  function linkDevice(kind: string, { deviceId, attributes, matches: _, ...names }: Untyped) {
    let handleId: string | undefined;
    const device: Untyped = Object.assign(new EventTarget(), names, attributes, {
      opened: false,
      connected: true,
      async open(options?: object) {
        if (handleId) throw new DOMException('The device is already open.', 'InvalidStateError');
        ({ handleId } = await invoke(kind, 'open', { deviceId, options }));
        device.opened = device.connected = true;
      },
      async close() {
        const closing = handleId;
        handleId = undefined;
        device.opened = false;
        if (closing) await invoke(kind, 'close', { handleId: closing });
      },
      async forget() {
        await device.close();
        device.connected = false;
        await invoke(kind, 'forget', { deviceId });
      },
    });
    const method =
      (name: string) =>
      async (...args: unknown[]) => {
        if (!handleId) throw new DOMException('The device is not open.', 'InvalidStateError');
        const call = { handleId, method: name, args: args.map(withPlainBytes) };
        return invoke(kind, 'call', call).catch((error) => {
          if (error.name === 'NotFoundError') disconnect(kind, device);
          throw error;
        });
      };
    return { device, method };
  }

  function disconnect(kind: string, device: Untyped): void {
    if (!device.connected) return;
    device.connected = false;
    device.close().catch(() => {});
    announce('disconnect', kind, device);
  }

  /** As in browsers, a serial port is the event's target, and any other device its `device`. */
  function announce(type: string, kind: string, device: Untyped): void {
    for (const target of [device, Reflect.get(navigator, kind)]) {
      const event = new Event(type);
      Object.defineProperty(event, kind === 'serial' ? 'target' : 'device', { value: device });
      target.dispatchEvent(event);
      target[`on${type}`]?.(event);
    }
  }

  function createUsbDevice(info: object) {
    const { device, method } = linkDevice('usb', info);
    for (const name of [
      'selectConfiguration',
      'claimInterface',
      'releaseInterface',
      'selectAlternateInterface',
    ]) {
      device[name] = async (...args: unknown[]) => {
        device.configuration = await method(name)(...args);
      };
    }
    for (const name of ['controlTransferIn', 'transferIn']) {
      device[name] = async (...args: unknown[]) => {
        const { status, data } = await method(name)(...args);
        return { status, data: data && toView(data) };
      };
    }
    for (const name of ['controlTransferOut', 'transferOut', 'clearHalt', 'reset'])
      device[name] = method(name);
    return device;
  }

  function createHidDevice(info: object) {
    const { device, method } = linkDevice('hid', info);
    const { open } = device;
    async function readReports() {
      for (;;) {
        const detail = { device, reportId: 0, data: toView(await method('read')()) };
        device.dispatchEvent(Object.assign(new Event('inputreport'), detail));
      }
    }
    device.addEventListener('inputreport', (event: Event) => device.oninputreport?.(event));
    return Object.assign(device, {
      async open() {
        await open();
        // Reading ends with an error when the device is closed or unplugged.
        readReports().catch(() => {});
      },
      sendReport: method('sendReport'),
      sendFeatureReport: method('sendFeatureReport'),
      receiveFeatureReport: async (id: number) => toView(await method('receiveFeatureReport')(id)),
    });
  }

  function createSerialPort(info: Untyped) {
    const { device, method } = linkDevice('serial', info);
    const { close } = device;
    let readable: ReadableStream | undefined;
    let writable: WritableStream | undefined;
    /** A read that outlives a cancelled stream goes to the next one, or its bytes would be lost. */
    let reading: Promise<Uint8Array> | undefined;
    /** Pages read in `while (port.readable)`, which would spin forever on a failed stream. */
    let hasReadFailed = false;
    const dropWritable = () => {
      writable = undefined;
    };
    function createReadable() {
      const stream: ReadableStream = new ReadableStream({
        async pull(controller) {
          reading ??= method('read')();
          const bytes = await reading.catch((error) => {
            if (readable === stream) hasReadFailed = true;
            throw error;
          });
          if (readable !== stream) return;
          reading = undefined;
          controller.enqueue(bytes);
        },
        cancel() {
          readable = undefined;
        },
      });
      return stream;
    }
    const createWritable = () =>
      new WritableStream({
        write: (chunk) => method('write')(chunk),
        close: dropWritable,
        abort: dropWritable,
      });
    Object.defineProperties(device, {
      readable: {
        get() {
          if (hasReadFailed) return null;
          if (device.opened) readable ??= createReadable();
          return readable ?? null;
        },
      },
      writable: {
        get() {
          if (device.opened) writable ??= createWritable();
          return writable ?? null;
        },
      },
    });
    return Object.assign(device, {
      close() {
        readable = writable = reading = undefined;
        hasReadFailed = false;
        return close();
      },
      getInfo: () => ({ usbVendorId: info.vendorId, usbProductId: info.productId }),
      setSignals: method('setSignals'),
      getSignals: method('getSignals'),
    });
  }

  function install(
    kind: string,
    create: (info: object) => unknown,
    requestName: string,
    listName: string,
  ) {
    const known = new Map<string, Untyped>();
    const wrap = (info: Untyped) => {
      const device = known.get(info.deviceId) ?? create(info);
      known.set(info.deviceId, device);
      device.connected = true;
      return device;
    };
    const value = Object.assign(new EventTarget(), {
      [listName]: async () => (await invoke(kind, 'granted', {})).map(wrap),
      async [requestName]({ filters }: Untyped = {}) {
        const info = await invoke(kind, 'choose', { filters });
        if (kind === 'hid') return info ? [wrap(info)] : [];
        if (!info) throw new DOMException('No device selected.', 'NotFoundError');
        return wrap(info);
      },
      addEventListener(type: string, ...rest: [Untyped, Untyped?]) {
        EventTarget.prototype.addEventListener.call(value, type, ...rest);
        void watch();
      },
    });
    for (const name of ['onconnect', 'ondisconnect']) {
      let listener: unknown = null;
      const set = (given: unknown) => {
        listener = given;
        void watch();
      };
      Object.defineProperty(value, name, { get: () => listener, set });
    }
    Object.defineProperty(navigator, kind, { value, configurable: true });

    let isWatching = false;
    /** Lists the devices regularly for a page that listens: the systems don't tell of each kind. */
    async function watch(): Promise<void> {
      if (isWatching) return;
      isWatching = true;
      for (let isFirst = true; ; await new Promise((next) => setTimeout(next, watchIntervalMs))) {
        if (document.hidden) continue;
        const infos: Untyped[] | undefined = await invoke(kind, 'granted', {}).catch(() => {});
        if (!infos) continue;
        for (const [deviceId, device] of known) {
          if (!infos.some((info) => info.deviceId === deviceId)) disconnect(kind, device);
        }
        for (const info of infos) {
          const isNew = !known.get(info.deviceId)?.connected;
          const device = wrap(info);
          if (isNew && !isFirst) announce('connect', kind, device);
        }
        isFirst = false;
      }
    }
  }

  install('usb', createUsbDevice, 'requestDevice', 'getDevices');
  install('hid', createHidDevice, 'requestDevice', 'getDevices');
  install('serial', createSerialPort, 'requestPort', 'getPorts');
}
