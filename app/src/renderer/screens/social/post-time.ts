// When a post goes or went out, told in the hub's zone; and times of everything else, in the computer's.
import { localTimeZone } from '../../../shared/zoned-time.ts';
import { serverDate } from '../../shared/platform-time.ts';
import { fmtDate } from '../host/index.ts';

const STYLE = { day: 'numeric', month: 'short', hour: '2-digit', minute: '2-digit' } as const;

const isTime = (at: string) => !!at && !Number.isNaN(serverDate(at).getTime());

/** The zone is named where it isn't the computer's. */
export const postTime = (at: string, zone: string): string =>
  isTime(at)
    ? fmtDate(at, { ...STYLE, timeZone: zone, ...(zone !== localTimeZone() && { timeZoneName: 'short' }) })
    : '';

export const ownTime = (at: string): string => (isTime(at) ? fmtDate(at, STYLE) : '');
