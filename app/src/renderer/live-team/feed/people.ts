import { h } from '../../shared/h.ts';
import { avatarEl } from '../card-parts/faces.ts';
import { roleOf } from '../live-model/agent-words.ts';
import { S } from '../live-model/store.ts';
import { ico } from '../page/icons.ts';
import { shortName } from '../page/text.ts';
import { t } from '../words/words.ts';

/** The name shown for the sender or the receiver of an item in the feed: `id` is "owner" or the id of an agent. */
export function feedName(id: string): string {
  if (id === 'owner') return t('you');
  const agent = S.byId.get(id);
  return agent ? roleOf(agent) || shortName(agent.name) : '';
}

export const feedFace = (id: string) =>
  id === 'owner' ? h('span.av.me', ico('person')) : avatarEl(S.byId.get(id));
