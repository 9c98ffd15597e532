/*
 * Passes on the version from `package.json` alone, as a read-only property.
 */
import { version } from '../../../package.json';

export const packageInfo = { version } as const;
