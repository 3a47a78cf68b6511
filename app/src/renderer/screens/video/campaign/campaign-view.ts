// A video campaign: the agent plans its videos in a conversation, the owner chooses, and one click makes them.
import './campaign.css';
import { fixed } from '../../../words/figures.ts';
import { errorText, waitingNote } from '../../host/index.ts';
import { append, button, errorNote, h, livePart, select, outcomeLine } from '../../kits/making/index.ts';
import { since } from '../rules.ts';
import type { Studio } from '../studio.ts';
import { t } from '../words.ts';
import { openCampaign, type Campaign } from './campaign.ts';
import { chatView } from './chat-view.ts';
import { conceptCards } from './concept-cards.ts';
import { conceptsToOrder } from './records.ts';

const CHANNELS = ['Facebook', 'Instagram', 'TikTok', 'YouTube Shorts', 'LinkedIn'];
const COUNTS = [3, 4, 5, 6, 8];
const SHOWN_EVENTS = 8;

export function campaignView(studio: Studio): HTMLElement {
  const node = h('.vd-campaign');
  const campaign = openCampaign(studio, node);
  const { state } = campaign;
  const chat = chatView(campaign);
  const review = reviewView(campaign);
  const error = outcomeLine(
    studio.ctx,
    () => ({ text: state.work.error, isTrouble: true }),
    campaign.dismissError,
  );
  const parts = [headOf(campaign), earlierList(campaign), error, chat, review];
  function update() {
    const hasConcepts = state.work.concepts.length > 0;
    chat.node.hidden = hasConcepts;
    review.node.hidden = !hasConcepts;
    for (const part of parts) part.update();
  }
  campaign.onPaint(update);
  update();
  return append(
    node,
    parts.map((part) => part.node),
  );
}

function headOf(campaign: Campaign) {
  const { state } = campaign;
  const channel = select(
    [
      { value: '', label: t('w:videoStudio.campaign.channelGeneral') },
      ...CHANNELS.map((value) => ({ value })),
    ],
    '',
    { ariaLabel: t('cr_vd_channel') },
  );
  channel.onchange = () => {
    state.work.channel = channel.value;
    campaign.keep();
  };
  const count = select(
    COUNTS.map((of) => ({
      value: String(of),
      label: t('w:videoStudio.campaign.conceptCount', { count: of }),
    })),
    String(state.count),
    { ariaLabel: t('cr_vd_concept_count') },
  );
  count.onchange = () => {
    state.count = Number(count.value);
    campaign.keep();
  };
  const history = button(t('w:videoStudio.campaign.history'), campaign.toggleEarlier, {
    icon: 'clock',
    small: true,
  });
  return {
    node: h(
      '.ns-row.vd-campaign-head',
      h('h3.ns-grow', t('w:videoStudio.campaign.title')),
      h(
        '.ns-row',
        channel,
        count,
        button(t('w:videoStudio.campaign.new'), campaign.begin, { icon: 'plus', small: true }),
        history,
      ),
    ),
    update() {
      const { channel: chosen } = state.work;
      // an earlier campaign may have a channel that isn't in the list
      if (![...channel.options].some(({ value }) => value === chosen)) channel.add(new Option(chosen));
      channel.value = chosen;
      history.ariaExpanded = String(!!state.earlier);
    },
  };
}

function earlierList(campaign: Campaign) {
  const { state } = campaign;
  return livePart(
    '',
    () => [state.earlier, state.earlierFailure && errorText(state.earlierFailure)],
    () => {
      const { earlier, earlierFailure } = state;
      if (!earlier) return null;
      if (earlierFailure) return errorNote(earlierFailure, campaign.readEarlier, t('cr_vd_history_failed'));
      if (earlier === 'loading') return waitingNote(t('w:videoStudio.loading'));
      return h(
        '.ns-card.vd-earlier',
        !earlier.length && h('p.ns-faint', t('w:videoStudio.campaign.historyEmpty')),
        earlier.map(({ id, goal, channel, concepts }) =>
          button(
            [
              h('strong', { dir: 'auto' }, goal || t('w:videoStudio.campaign.noGoal')),
              h(
                'span.ns-faint',
                channel && `${channel} · `,
                t('w:videoStudio.campaign.conceptCount', { count: concepts }),
              ),
            ],
            () => campaign.open(id),
          ),
        ),
      );
    },
  );
}

function reviewView(campaign: Campaign) {
  const { state } = campaign;
  const facts = livePart(
    'ns-row',
    () => [state.work.goal, state.work.channel],
    () => [
      h('span.vd-goal', { dir: 'auto' }, state.work.goal),
      state.work.channel && h('span.ns-badge', state.work.channel),
    ],
  );
  const cards = conceptCards(campaign);
  const acts = livePart(
    'ns-row',
    () => {
      const { concepts, jobs, isOrdering, perVideo } = state.work;
      return [
        concepts.map(({ status }) => status),
        conceptsToOrder(concepts, jobs).length,
        isOrdering,
        perVideo,
      ];
    },
    () => {
      const { concepts, jobs, isOrdering, perVideo } = state.work;
      const count = conceptsToOrder(concepts, jobs).length;
      const of = (wanted: string) => concepts.filter(({ status }) => status === wanted).length;
      const [approved, rejected] = [of('approved'), of('rejected')];
      return [
        button(
          isOrdering ? t('w:videoStudio.campaign.starting') : t('w:videoStudio.campaign.genAll', { count }),
          campaign.film,
          { kind: 'primary', icon: 'video', disabled: !count || isOrdering },
        ),
        button(t('w:videoStudio.campaign.backToChat'), campaign.backToChat, { kind: 'plain' }),
        h(
          'span.ns-faint',
          { role: 'status' },
          perVideo && count
            ? t('w:videoStudio.campaign.summaryCost', {
                approved,
                rejected,
                cost: fixed(count * perVideo, 2),
              })
            : t('w:videoStudio.campaign.summary', { approved, rejected }),
        ),
      ];
    },
  );
  const log = livePart(
    '',
    () => state.work.log.slice(0, SHOWN_EVENTS).map((entry) => [entry, since(entry.createdAt)]),
    () =>
      state.work.log.length > 0 &&
      h(
        '.ns-card.ns-stack',
        h('h4', t('w:videoStudio.campaign.log')),
        h(
          'ul.vd-log',
          state.work.log
            .slice(0, SHOWN_EVENTS)
            .map(({ text, conceptId, status, createdAt }) =>
              h(
                'li.ns-faint',
                h('span.ns-grow', { dir: 'auto' }, [text, conceptId, status].filter(Boolean).join(' · ')),
                h('time', since(createdAt)),
              ),
            ),
        ),
      ),
  );
  const parts = [facts, cards, acts, log];
  return {
    node: h(
      '.ns-stack.vd-review',
      parts.map(({ node }) => node),
    ),
    update() {
      for (const part of parts) part.update();
    },
  };
}
