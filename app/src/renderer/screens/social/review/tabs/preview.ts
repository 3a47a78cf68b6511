import { postPreview, PREVIEW_NETWORKS } from '../../preview/post-preview.ts';
import type { Review } from '../model.ts';
import type { OpenTab } from './tab.ts';

/** The networks to choose from begin with the item's own networks. */
function previewOf({ id, state }: Review) {
  const { item, copy } = state.detail!;
  const own = item.platforms.filter((network) => PREVIEW_NETWORKS.includes(network));
  return {
    item: id,
    choices: [...new Set([...own, ...PREVIEW_NETWORKS])],
    state: [item.updated, item.approvedVersion, ...copy.map(({ updated }) => updated)].join('|'),
  };
}

export const previewTab: OpenTab = (ctx, review) => {
  const preview = postPreview(ctx, review.hub.calls, previewOf(review));
  return { node: preview.node, update: () => preview.update(previewOf(review)) };
};
