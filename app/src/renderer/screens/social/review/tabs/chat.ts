import { h } from '../../../host/index.ts';
import { contentChat } from '../../chat/chat.ts';
import { t } from '../../words.ts';
import type { OpenTab } from './tab.ts';

export const chatTab: OpenTab = (ctx, review) => {
  const chat = contentChat(ctx, review.hub, {
    business: review.state.detail!.item.business,
    item: review.id,
    openItem: review.openItem,
    changed: review.saved,
  });
  return { node: h('.ns-stack', h('p.ns-faint', t('chat.itemOnly')), chat.node), update: chat.update };
};
