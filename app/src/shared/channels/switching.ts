// The messages about capturing another application, so that the platform can rebuild it.
import type { CaptureStatus } from '../records/capture.ts';
import { asks, tells, type AskedBy } from './row.ts';

const askedBy: AskedBy<never> = { page: 'main-window', refusal: { failure: 'untrusted_switching_sender' } };

export const requests = {
  switching: {
    status: asks<[], CaptureStatus>().on('switching:status', { askedBy }),
    open: asks<[url: string], CaptureStatus>().on('switching:open', { askedBy }),
    start: asks<[], CaptureStatus>().on('switching:start', { askedBy }),
    pause: asks<[], CaptureStatus>().on('switching:pause', { askedBy }),
    stop: asks<[], CaptureStatus>().on('switching:stop', { askedBy }),
    focus: asks<[], CaptureStatus | true>().on('switching:focus', { askedBy }),
    review: asks<[], true>().on('switching:review', { askedBy }),
  },
};

export const events = {
  switching: { onShow: tells().on('switching:show') },
};
