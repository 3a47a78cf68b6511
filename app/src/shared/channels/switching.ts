// Moving the owner's work over from another program.
import { asks, tells, type AskedBy } from './row.ts';

const askedBy: AskedBy<never> = { page: 'main-window', refusal: { failure: 'untrusted_switching_sender' } };

export const requests = {
  switching: {
    status: asks().on('switching:status', { askedBy }),
    open: asks<[url: string]>().on('switching:open', { askedBy }),
    start: asks().on('switching:start', { askedBy }),
    pause: asks().on('switching:pause', { askedBy }),
    stop: asks().on('switching:stop', { askedBy }),
    focus: asks().on('switching:focus', { askedBy }),
    review: asks().on('switching:review', { askedBy }),
  },
};

export const events = {
  switching: { onShow: tells().on('switching:show') },
};
