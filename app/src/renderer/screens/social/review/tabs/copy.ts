// The texts of the post, for all networks or for one.
import { route } from '../../../../../shared/platform-path.ts';
import { busyButton } from '../../../../controls/busy-button.ts';
import { labelled } from '../../../../controls/fields.ts';
import { earlierChangesNote } from '../../../../controls/earlier-changes-note.ts';
import { saveOver } from '../../../../controls/save-over.ts';
import { reportLateFailure } from '../../../../controls/late-failures.ts';
import { openCopy } from '../../../../controls/working-copy.ts';
import { isWebAddress } from '../../../../../shared/web-address.ts';
import { whenDifferent } from '../../../../shared/when-different.ts';
import { formatNumber } from '../../../../words/figures.ts';
import { fill, h, repaint } from '../../../host/index.ts';
import { failureText, networkLabel } from '../../../kits/social/index.ts';
import { t } from '../../words.ts';
import type { ItemDetail } from '../../records.ts';
import type { OpenTab } from './tab.ts';

const CAPTION_LENGTH = 2200;

const nameOf = (platform: string) => (platform === 'default' ? t('allPlatforms') : networkLabel(platform));

/** The hashtags in a text: "#sale, summer #new" are three. */
const hashtagsOf = (text: string) =>
  text
    .split(/[\s,]+/)
    .map((word) => word.replace(/^#/, ''))
    .filter(Boolean);

export const copyTab: OpenTab = (_, review) => {
  let platform = 'default';
  const networks = h('.hub-chips', { role: 'group', ariaLabel: t('platform') });
  const text = (maxLength: number, more = {}) =>
    h('input', { type: 'text', dir: 'auto', maxLength, oninput: typed, ...more });
  const inputs = {
    hook: text(300),
    caption: h('textarea', { dir: 'auto', rows: 7, maxLength: CAPTION_LENGTH, oninput: typed }),
    cta: text(200),
    hashtags: text(1000, { placeholder: t('copy.hashtagsHint') }),
    link: text(500, { type: 'url', dir: 'ltr' }),
  };
  type Texts = Record<keyof typeof inputs, string>;
  const names = Object.keys(inputs) as (keyof Texts)[];
  const values = () => Object.fromEntries(names.map((name) => [name, inputs[name].value])) as Texts;
  const line = h('div');
  let copy = openOwn();
  const length = h('span', { dir: 'ltr' });
  const note = h('span', { role: 'status' });
  const save = busyButton('', t('save'), send);
  const whenOthers = whenDifferent();

  /** Opens the stored unsaved changes to the texts for the shown network. */
  function openOwn() {
    const opened = openCopy(
      review.ctx.copyOf('copy', `${review.id}/${platform}`, route`/api/content/items/${review.id}`),
      stored(),
    );
    fill(line, earlierChangesNote(opened, write));
    return opened;
  }
  function stored({ copy: rows }: ItemDetail = review.state.detail!, on = platform): Texts {
    const row = rows.find((one) => one.platform === on);
    return {
      hook: row?.hook ?? '',
      caption: row?.caption ?? '',
      cta: row?.cta ?? '',
      hashtags: row?.hashtags.map((word) => `#${word}`).join(' ') ?? '',
      link: row?.link ?? '',
    };
  }
  function write(texts: Texts) {
    for (const name of names) if (inputs[name].value !== texts[name]) inputs[name].value = texts[name];
    countCaption();
  }

  function typed() {
    note.textContent = '';
    copy.change(values());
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
    copy.leave();
    platform = next;
    copy = openOwn();
    note.textContent = '';
    show();
  }

  async function send() {
    const [own, on] = [copy, platform];
    const link = inputs.link.value.trim();
    if (link && !isWebAddress(link)) {
      inputs.link.focus();
      return say(t('copy.linkInvalid'), true);
    }
    try {
      const saved = await saveOver(own, {
        read: async () => stored(await review.hub.calls.item(review.id), on),
        write: ({ hashtags, ...texts }) =>
          review.hub.calls.saveCopy(review.id, {
            ...{ platform: on, ...texts, link: texts.link.trim() },
            hashtags: hashtagsOf(hashtags),
          }),
        nameOf: (field) => t(`copy.${field as keyof Texts}`),
        signal: review.ctx.signal,
      });
      if (own === copy) write(own.value());
      if (!saved) return;
    } catch (failure) {
      const why = failureText(failure, t('genericError'));
      return own === copy ? say(why, true) : reportLateFailure(nameOf(on), why, failure);
    }
    if (own === copy) say(t('saved')); // else another network's texts are shown by now
    await review.saved();
  }

  function show() {
    const { item } = review.state.detail!;
    const choices = ['default', ...item.platforms];
    whenOthers([choices, platform], () =>
      repaint(networks, () =>
        choices.map((id) =>
          h(
            'button.ns-chip',
            { type: 'button', ariaPressed: String(id === platform), onclick: () => choose(id) },
            nameOf(id),
          ),
        ),
      ),
    );
    write(copy.mergeRecord(stored()));
  }

  show();
  const caption = labelled(t('copy.caption'), inputs.caption);
  caption.firstElementChild?.append(' ', length);
  const node: HTMLElement = h(
    '.ns-stack',

    networks,
    line,
    labelled(t('copy.hook'), inputs.hook),
    caption,
    labelled(t('copy.cta'), inputs.cta),
    labelled(t('copy.hashtags'), inputs.hashtags),
    labelled(t('copy.link'), inputs.link),
    h('.ns-row', save, note),
  );
  review.ctx.onLeave(() => copy.leave());
  return { node, update: show };
};
