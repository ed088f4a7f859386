// The browser's own USB, HID and serial choosers can't be taken over, so these devices are reached
// through native libraries. Each driver imports its library: load it on first use.
export type DeviceKind = 'usb' | 'hid' | 'serial';

export interface DeviceInfo {
  /** Stable while the device stays attached. For a serial port it is the port's name. */
  deviceId: string;
  vendorId?: number | undefined;
  productId?: number | undefined;
  serialNumber?: string | undefined;
  productName?: string | undefined;
  manufacturerName?: string | undefined;
  /** Further attributes of the page's device object. */
  attributes?: Record<string, unknown>;
  /** Each is one set of values, named as in the page's filters, that the device answers to. */
  matches: Record<string, unknown>[];
}

export interface OpenDevice {
  /** Arguments come from the page. Bytes travel as `Buffer`. */
  // biome-ignore lint/suspicious/noExplicitAny: the native libraries validate their own arguments
  methods: Record<string, (...args: any[]) => unknown>;
  close(): Promise<void>;
}

export interface DeviceDriver {
  list(): Promise<DeviceInfo[]>;
  open(deviceId: string, options: Record<string, unknown>): Promise<OpenDevice>;
}

export const matchesFilters = (device: DeviceInfo, filters: Record<string, unknown>[] = []) =>
  filters.length === 0 ||
  filters.some((filter) =>
    device.matches.some((values) =>
      Object.entries(filter).every(
        ([name, value]) => value === undefined || values[name] === value,
      ),
    ),
  );
