// A post in a cell of the calendar. The styles of smaller views hide parts of it.
import { iconEl } from '../../../look/icons.ts';
import { dragAs } from '../../../controls/dragging.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { joined } from '../../../words/figures.ts';
import { fill, h } from '../../host/index.ts';
import { accountPicture, networkLabel, networkTile } from '../../kits/social/index.ts';
import type { Hub } from '../hub.ts';
import { clockTime } from '../post-time.ts';
import { isOpen, type Slot } from '../post-records.ts';
import { named, t } from '../words.ts';

export const POST_TYPE = 'application/x-hub-post';

const marks: Record<string, string> = { published: 'check', failed: 'warning', publishing: 'send' };

export interface ChipDrag {
  begin(slot: Slot, from: HTMLElement): void;
  end(): void;
}

export interface Chip {
  node: HTMLButtonElement;
  show(slot: Slot, isMoving: boolean): void;
}

/** The chip of a post. Screen readers are also told network and day, which others see by row and column. */
export function postChip(hub: Hub, id: string, dayName: string, drag: ChipDrag): Chip {
  let shown: Slot | undefined;
  const node = h('button.gantt-chip', {
    type: 'button',
    tabIndex: -1,
    dataset: { slot: id },
    onclick: () => hub.openSheet('post', id),
  });
  dragAs(node, POST_TYPE, id);
  node.addEventListener('dragstart', () => shown && drag.begin(shown, node));
  node.addEventListener('dragend', drag.end); // fires even if the chip has left the page by then
  const whenOther = whenDifferent();

  return {
    node,
    show(slot, isMoving) {
      shown = slot;
      const { platform, status, title, poster, at, isReady } = slot;
      const account = hub.accountOf(slot);
      const { color, label } = hub.businessOf(slot.business);
      const zone = hub.zone();
      whenOther([slot, account, color, label, zone, isMoving], () => {
        node.draggable = isOpen(slot) && !isMoving;
        node.ariaBusy = isMoving ? 'true' : null;
        node.dataset.status = status;
        node.classList.toggle('unready', !isReady);
        node.style.setProperty('--business', color);
        const mark = marks[status];
        const word = named('gantt.status', status, '');
        const isWaiting = status === 'planned' && !isReady;
        const standing = isWaiting ? t('gantt.notReady') : status === 'cancelled' && word;
        const who = account?.display_name || account?.username;
        node.dataset.tip = joined(title, networkLabel(platform), who, standing);
        fill(
          node,
          h(
            'span.gantt-poster',
            poster && h('img', { src: hub.ctx.media(poster), alt: '', loading: 'lazy' }),
          ),
          h(
            'span.gantt-when',
            account
              ? accountPicture(account, { size: 16, badge: false })
              : networkTile(platform, { size: 16, title: '' }),
            h('time', clockTime(at, zone)),
            mark && h('span.gantt-mark', { role: 'img', ariaLabel: word }, iconEl(mark, 12)),
          ),
          h('span.gantt-title', { dir: 'auto' }, title),
          standing && h('span.gantt-word', { class: isWaiting && 'not-ready' }, standing),
          h('span.gantt-told', ` ${joined(networkLabel(platform), who, dayName)}`),
        );
      });
    },
  };
}
