// What differs from one deployment of the platform to another.
import { BUILT_IN_PLATFORM, SUPPORT_MAILBOX } from '../../../shared/platform-site.ts';

const { hostname } = new URL(BUILT_IN_PLATFORM);

/** The platform's public site, whose files the page reads through its own origin. */
export const PLATFORM_HOSTS: readonly string[] = [hostname, `www.${hostname}`];

export { SUPPORT_MAILBOX };
