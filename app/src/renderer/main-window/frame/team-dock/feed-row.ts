// A row of the team's activity feed: who asked whom for what, and the status.
import type { TeamFeedItem, TeamFeedPerson } from '../../../../shared/records/team.ts';
import { ownDirection } from '../../../controls/row-parts.ts';
import { iconEl } from '../../../look/icons.ts';
import { button, el } from '../../../shared/element.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { arrow, joined } from '../../../words/figures.ts';
import { agentFace } from '../../chat/agents/index.ts';

export function feedRow({ key, st, stLabel, when, from, to, text }: TeamFeedItem): HTMLElement {
  // only the live team's page knows which agent the row stands for, so that page opens the agent
  const row = button('list-row team-feed-item', undefined, () => qv2.teamFeedOpen(key).catch(() => {}));
  row.role = 'listitem';
  row.dataset.key = key;
  row.className += ` s-${st || 'wait'}`;

  const faces = el('span', 'team-feed-faces');
  faces.append(...[from, to].flatMap((who) => (who ? face(who) : [])));
  const names = el('span', 'team-feed-names');
  names.append(el('bdi', '', from?.name ?? ''));
  if (to) names.append(arrow(), el('bdi', '', to.name));

  const words = el('span', 'meta');
  words.append(names);
  if (text) words.append(ownDirection('team-feed-text', text));
  words.append(el('span', 'sub', joined(stLabel, when)));
  row.append(faces, words);
  return row;
}

function face({ id, name, full, avatar_url, avatar_updated_at }: TeamFeedPerson) {
  if (id !== 'owner') {
    return agentFace({ id: id || name, name: full || name, metadata: { avatar_url, avatar_updated_at } });
  }
  const owner = el('span', 'avatar me');
  owner.append(iconEl('person', 13));
  return owner;
}
