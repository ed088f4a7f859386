import { findUserFolder } from '@kivostrell/node-kit/user-folders';

export const getDownloadsFolder = () => findUserFolder('downloads');
