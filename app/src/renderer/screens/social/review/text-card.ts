import { button } from '../../../shared/element.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { fill, h } from '../../host/index.ts';
import { t } from '../words.ts';
import type { Review } from './model.ts';

/** The card that shows a text post. Such a post has no picture or video, so the owner reviews its text. */
export function textCard(review: Review, edit: () => void) {
  const words = h('.review-text');
  const when = whenDifferent();
  return {
    node: h(
      'section.review-player.ns-card.ns-stack',
      h('h3', t('text.title')),
      words,
      h('div', button('', t('text.edit'), edit)),
    ),
    update() {
      const copy = review.derived().defaultCopy;
      when(copy, () =>
        fill(
          words,
          copy?.hook && h('p', { dir: 'auto' }, h('b', copy.hook)),
          copy?.caption ? h('p', { dir: 'auto' }, copy.caption) : h('p.muted', t('text.empty')),
        ),
      );
    },
  };
}
