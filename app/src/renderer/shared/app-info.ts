import { qv2 } from './qv2.ts';

let asked: ReturnType<typeof qv2.appInfo> | undefined;

/** The last reading, for what never changes while the app runs: the build, the platform's address. */
export const appInfo = () => asked ?? readAppInfo();

/** Asks anew, for what it says of the device. A failure is not kept. */
export function readAppInfo() {
  const own = (asked = qv2.appInfo());
  own.catch(() => asked === own && (asked = undefined));
  return own;
}
