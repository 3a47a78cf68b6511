// The audience of each owner, for every area that adds to it: `audiencesOf(ground)`.
import { openWhatsAppNumbers } from '../connections/whatsapp-numbers.ts';
import type { Ground } from '../ground.ts';
import { sharedStore } from '../shared-store.ts';
import { readyAudience } from './ready-data.ts';
import { emptyAudience, type Audience } from './records.ts';
import { passTime } from './sends/campaigns.ts';

export const audiencesOf = sharedStore(({ shared }: Ground) => {
  const { numbersOf } = shared(openWhatsAppNumbers);
  const audiences = new Map<string, Audience>();
  return {
    of(owner: string) {
      const known = audiences.get(owner);
      const audience = known ?? (owner === 'owner-dana' ? readyAudience(numbersOf(owner)) : emptyAudience());
      audiences.set(owner, audience);
      passTime(audience);
      return audience;
    },
    all: () => audiences.values(),
  };
});
