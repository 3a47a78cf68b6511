// Shown in an empty conversation: what the builder (the build room's agent) can be asked for, and screens to open.
import { choiceButtons } from '../../../controls/choice-buttons.ts';
import { fill, h } from '../../host/index.ts';
import { button } from '../../kits/making/index.ts';
import { sitePages } from '../../site-pages.ts';
import type { Room } from '../room.ts';
import type { RoomActions } from '../room-actions.ts';
import { t } from '../words.ts';
import { capabilityGrid, groups, offeredTo, type Group } from './capabilities.ts';

const GROUP_WORDS = {
  '': 'cr_wr_all',
  build: 'cr_wr_group_build',
  market: 'cr_wr_group_market',
  operate: 'cr_wr_group_operate',
} as const;

export function discovery(room: Room, actions: Pick<RoomActions, 'compose'>) {
  const offered = offeredTo(room.capabilities);
  const grid = h('div');
  const choice = choiceButtons<Group>(
    { class: 'segmented', name: () => t('cr_wr_ask') },
    groups.filter((group) => !group || offered.some((one) => one.group === group)),
    (group) => button(t(GROUP_WORDS[group]), () => show(group), { kind: 'plain' }),
  );

  function show(group: Group) {
    choice.mark(group);
    const shown = offered.filter((one) => !group || one.group === group);
    fill(grid, capabilityGrid(shown, actions.compose));
  }
  show('');

  return h(
    '.wr-discovery',
    h('h2', t('cr_wr_title')),
    h('p.muted', t('cr_wr_intro')),
    !!offered.length && choice.node,
    grid,
    h(
      '.ns-row',
      sitePages
        .slice(0, 6)
        .map(({ screen, title }) =>
          button(t(title), () => room.ctx.handoff(screen, undefined), { small: true, kind: 'plain' }),
        ),
    ),
    h('p.ns-faint', t('cr_wr_guidance')),
  );
}
