// Settings that differ between deployments of the platform.
import { BUILT_IN_PLATFORM, SUPPORT_MAILBOX } from '../../../shared/platform-site.ts';

const { hostname } = new URL(BUILT_IN_PLATFORM);

/** Hosts of the platform's public site. The page reads files on these hosts through its own origin. */
export const PLATFORM_HOSTS: readonly string[] = [hostname, `www.${hostname}`];

export { SUPPORT_MAILBOX };
