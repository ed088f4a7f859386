import semver from 'semver';
import { getAppVersion } from '../core/app-version.ts';

export const isNewerVersion = (version: string) =>
  semver.valid(version) !== null && semver.gt(version, getAppVersion());
