import { qv2 } from './qv2.ts';

let asked: ReturnType<typeof qv2.appInfo> | undefined;

/** The info as last read. Use it only for what never changes while the app runs, such as the version. */
export const appInfo = () => asked ?? readAppInfo();

/**
 * Reads the info again: this computer may have been renamed, or have lost its access to the owner's account. A failure
 * isn't remembered.
 */
export function readAppInfo() {
  const own = (asked = qv2.appInfo());
  own.catch(() => asked === own && (asked = undefined));
  return own;
}
