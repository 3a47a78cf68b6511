import { isolate, inOwnDirection } from '../../words/isolate.ts';
import { formatCount } from '../kit/index.ts';
import { selectedSenderIds } from '../messages/message-form.ts';
import type { WhatsAppNumber } from '../messages/whatsapp-accounts.ts';
import type { Speech } from '../runtime/index.ts';
import type { LaunchBody, LaunchReach } from './launching.ts';

interface Known {
  lists: { id: string; name: string }[];
  senders: WhatsAppNumber[];
  reach: LaunchReach;
}

/** What the owner is told before a launch, made from the request that will be sent. */
export function launchSummary(body: LaunchBody, { lists, senders, reach }: Known, { say, lang }: Speech) {
  const { people, leftOut } = reach;
  const list = lists.find(({ id }) => id === body.list_id)?.name;
  const numbers = senders
    .filter(({ id }) => selectedSenderIds(body).includes(id))
    .map(({ phone }) => isolate(phone));
  return [
    list && say('List: {0}', [inOwnDirection(list)]),
    numbers.length > 0 && say('Sending numbers: {0}', [numbers.join(', ')]),
    leftOut
      ? say('People who get it: {0}. Left out, since they opted out or have no address: {1}', [
          formatCount(people, lang),
          formatCount(leftOut, lang),
        ])
      : say('People who get it: {0}', [formatCount(people, lang)]),
  ]
    .filter(Boolean)
    .join('\n');
}
