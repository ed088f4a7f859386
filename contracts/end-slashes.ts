/** For a base address to which a path is added. */
export const withoutEndSlashes = (address = ''): string => address.replace(/(?<!\/)\/+$/, '');
