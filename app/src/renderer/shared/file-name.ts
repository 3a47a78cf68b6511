import { decoded } from '../../shared/web-address.ts';

/** The last part of an address's path, decoded if possible. */
export const fileNameOf = (url: string): string => decoded(url.replace(/[?#].*/s, '').replace(/.*\//s, ''));
