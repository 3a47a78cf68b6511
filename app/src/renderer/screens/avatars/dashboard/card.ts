// The card of one avatar: its picture, its figures, and buttons to edit it, to share it and to see what it has done.
import { asText, h, repaint } from '../../host/index.ts';
import { button, icon, type Child } from '../../kits/making/index.ts';
import { formatNumber } from '../../../words/figures.ts';
import { isRivedo } from '../config.ts';
import { personaImage } from '../editor/appearance.ts';
import type { Library } from '../library.ts';
import type { Avatar } from '../records.ts';
import { sharePanel } from '../sharing/share-panel.ts';
import { t, word } from '../words.ts';
import { figureText, type Figures } from './figures.ts';

export type WorkView = 'operations' | 'conversations' | 'requests' | 'actions';

interface CardActs {
  edit(avatar: Avatar): void;
  choose(id: string, view: WorkView): void;
}

export function avatarCard(
  library: Library,
  first: Avatar,
  figuresOf: (id: string) => Figures | undefined,
  acts: CardActs,
) {
  const { ctx } = library;
  const card = h('li.ns-card.av-card', { tabIndex: -1 });
  let drawn: unknown[] = [];
  let isBroken = false;

  function update(avatar: Avatar) {
    const figures = figuresOf(avatar.id);
    if (drawn[0] === avatar && drawn[1] === figures) return;
    if (drawn[1] !== figures) isBroken = false;
    drawn = [avatar, figures];
    repaint(card, () => content(avatar, figures));
  }

  function picture({ config }: Avatar, figures?: Figures): Child {
    const own = isRivedo(config) ? personaImage(asText(config.persona_id)) : '';
    const address = figures?.imageUrl || own;
    const missing = () => [icon('person', 32), h('span.ns-faint', t('a:dashboardCopy.noPhoto'))];
    if (!address || isBroken) return missing();
    const image = h('img', {
      src: ctx.shown(address),
      alt: '',
      loading: 'lazy',
      referrerPolicy: 'no-referrer',
      onerror() {
        isBroken = true;
        image.replaceWith(...(missing() as Node[]));
      },
    });
    return image;
  }

  function sharing(avatar: Avatar): Child {
    const place = h('div');
    return h(
      'details.av-fold',
      {
        ontoggle: () => place.childElementCount || place.append(sharePanel(library, avatar)),
      },
      h('summary', t('cr_av_card_sharing')),
      place,
    );
  }

  function content(avatar: Avatar, figures?: Figures): Child {
    const { id, config, runtime, revision } = avatar;
    const name = asText(config.name);
    const { status, publishedRevision } = runtime;
    const work = (view: WorkView) => () => acts.choose(id, view);
    const figure = (label: string, value: unknown, isBound = false) => [
      h('strong', figureText(value, isBound)),
      h('span.ns-faint', label),
    ];
    const attention = figures?.needsAttention
      ? `${t('a:operationsCopy.cases')} · ${formatNumber(figures.needsAttention)}`
      : t('a:operationsCopy.cases');
    return [
      h(
        '.av-card-photo',
        picture(avatar, figures),
        h('span.ns-badge', asText(config.language).toUpperCase()),
        h(
          'span.ns-badge',
          { class: status === 'active' && 'ok' },
          word(`a:avatarCopy.${status}`) || t('a:avatarCopy.draft'),
        ),
      ),
      h(
        '.ns-row',
        h('h3.ns-grow', { dir: 'auto', 'data-row-name': '' }, name),
        button('', () => acts.edit(avatar), {
          icon: 'gear',
          small: true,
          title: `${t('a:dashboardCopy.settings')}: ${name}`,
        }),
      ),
      !!publishedRevision &&
        publishedRevision !== revision &&
        h('span.ns-badge.warn', t('a:operationsCopy.draftSaved')),
      h('p.av-greeting.ns-lines', { dir: 'auto' }, asText(config.greeting) || asText(config.instructions)),
      h(
        '.av-figures',
        h('div', figure(t('a:dashboardCopy.calls'), figures?.conversations, figures?.hasMoreCalls)),
        h('div', figure(t('a:dashboardCopy.ended'), figures?.ended, figures?.hasMoreCalls)),
        h(
          'button.ghost',
          { type: 'button', title: t('a:dashboardCopy.leadHelp'), onclick: work('requests') },
          figure(t('a:dashboardCopy.leads'), figures?.leads, figures?.hasMoreLeads),
        ),
      ),
      !!figures?.active && h('p.ns-faint', `${t('a:dashboardCopy.active')}: ${formatNumber(figures.active)}`),
      figures?.hasMoreLeads && h('p.ns-faint', t('a:dashboardCopy.legacy')),
      h(
        '.ns-row',
        button(t('a:interactionCopy.conversations'), work('conversations'), {
          kind: 'plain',
          icon: 'message',
          small: true,
        }),
        button(t('a:interactionCopy.actionLog'), work('actions'), {
          kind: 'plain',
          icon: 'list',
          small: true,
        }),
        button(attention, work('operations'), { small: true }),
      ),
      sharing(avatar),
    ];
  }
  update(first);
  return { row: card, update };
}
