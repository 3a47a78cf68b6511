import { route } from '../../../shared/platform-path.ts';
import { asNumber, asRecord } from '../../screens/host/index.ts';
import type { Request } from './request.ts';

/** How many contacts matching `filters` can get a message of `channel`, and how many opted out or can't be reached. */
export async function countRecipients(request: Request, filters: object, channel: string) {
  async function count(more: object) {
    const answer = await request(route`/api/audience/contacts/preview`, {
      method: 'ASK',
      body: { filters: { ...filters, ...more }, limit: 3 },
    });
    return asNumber(asRecord(answer).count);
  }
  const [all, people] = await Promise.all([
    count({ status: 'any', channel: '' }),
    count({ status: 'active', channel }),
  ]);
  return { people, leftOut: Math.max(0, all - people) };
}
