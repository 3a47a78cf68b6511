// What the post says, for every network or for one.
import { busyButton } from '../../../../controls/busy-button.ts';
import { labelled } from '../../../../controls/fields.ts';
import { isWebAddress } from '../../../../../shared/web-address.ts';
import { whenDifferent } from '../../../../shared/when-different.ts';
import { formatNumber } from '../../../../words/figures.ts';
import { h, repaint } from '../../../host/index.ts';
import { failureText, networkLabel } from '../../../kits/social/index.ts';
import { t } from '../../words.ts';
import { keptFields } from '../../item-fields/kept-fields.ts';
import type { OpenTab } from './tab.ts';

const CAPTION_LENGTH = 2200;

/** "#sale, summer  #new" are three words. */
const hashtagsOf = (text: string) =>
  text
    .split(/[\s,]+/)
    .map((word) => word.replace(/^#/, ''))
    .filter(Boolean);

export const copyTab: OpenTab = (_, review) => {
  let platform = 'default';
  const networks = h('.hub-chips', { role: 'group', ariaLabel: t('copy.platform') });
  const text = (maxLength: number, more = {}) =>
    h('input', { type: 'text', dir: 'auto', maxLength, oninput: typed, ...more });
  const inputs = {
    hook: text(300),
    caption: h('textarea', { dir: 'auto', rows: 7, maxLength: CAPTION_LENGTH, oninput: typed }),
    cta: text(200),
    hashtags: text(1000, { placeholder: t('copy.hashtagsHint') }),
    link: text(500, { type: 'url', dir: 'ltr' }),
  };
  const fields = keptFields(inputs);
  const length = h('span', { dir: 'ltr' });
  const note = h('span', { role: 'status' });
  const save = busyButton('', t('copy.save'), send);
  const whenOthers = whenDifferent();

  function typed() {
    note.textContent = '';
    countCaption();
  }
  function countCaption() {
    length.textContent = `${formatNumber(inputs.caption.value.length)}/${formatNumber(CAPTION_LENGTH)}`;
  }
  function say(words: string, isFailure = false) {
    note.className = isFailure ? 'failure' : 'muted';
    note.textContent = words;
  }

  function choose(next: string) {
    platform = next;
    node.dataset.record = next; // what was typed for the other one waits under its own name
    note.textContent = '';
    show({ fresh: true });
  }

  async function send() {
    const sent = fields.values();
    const { hashtags, ...copy } = sent;
    copy.link = copy.link.trim();
    if (copy.link && !isWebAddress(copy.link)) {
      inputs.link.focus();
      return say(t('copy.linkInvalid'), true);
    }
    try {
      await review.hub.calls.saveCopy(review.id, { platform, ...copy, hashtags: hashtagsOf(hashtags) });
    } catch (failure) {
      return say(failureText(failure, t('genericError')), true);
    }
    fields.saved(sent);
    say(t('copy.saved'));
    await review.saved();
  }

  function show(options?: { fresh: boolean }) {
    const { item, copy } = review.state.detail!;
    const choices = ['default', ...item.platforms];
    whenOthers([choices, platform], () =>
      repaint(networks, () =>
        choices.map((id) =>
          h(
            'button.ns-chip',
            { type: 'button', ariaPressed: String(id === platform), onclick: () => choose(id) },
            id === 'default' ? t('copy.default') : networkLabel(id),
          ),
        ),
      ),
    );
    const row = copy.find((one) => one.platform === platform);
    fields.show(
      {
        hook: row?.hook ?? '',
        caption: row?.caption ?? '',
        cta: row?.cta ?? '',
        hashtags: row?.hashtags.map((word) => `#${word}`).join(' ') ?? '',
        link: row?.link ?? '',
      },
      options,
    );
    countCaption();
  }

  show();
  const caption = labelled(t('copy.caption'), inputs.caption);
  caption.firstElementChild?.append(' ', length);
  const node: HTMLElement = h(
    '.ns-stack',
    { dataset: { record: platform } },
    networks,
    labelled(t('copy.hook'), inputs.hook),
    caption,
    labelled(t('copy.cta'), inputs.cta),
    labelled(t('copy.hashtags'), inputs.hashtags),
    labelled(t('copy.link'), inputs.link),
    h('.ns-row', save, note),
  );
  return { node, update: () => show() };
};
