import { getSeqAllocator } from '../logs/services.ts';
import { createFileBroker, type DesktopFileBroker } from './file-broker.ts';

let broker: DesktopFileBroker | undefined;

/** The process-wide broker: its revision checks only hold if every write goes through it. */
export const getFileBroker = () => (broker ??= createFileBroker(getSeqAllocator()));
