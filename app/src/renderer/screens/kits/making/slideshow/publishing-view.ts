// The boxes with which a saved slideshow is published on TikTok and Instagram.
import { asText, fmtDate, h, IN_WORDS } from '../../../host/index.ts';
import { joined } from '../../../../words/figures.ts';
import { inOwnDirection } from '../../../../words/isolate.ts';
import { button, field, input, select, textarea } from '../elements.ts';
import { livePart } from '../live-part.ts';
import type { Maker } from './maker.ts';
import { publishing, tikTokWay, type Outlet } from './publishing.ts';
import type { Slideshow } from './records.ts';
import { picturesOf } from './rules.ts';
import { t } from './words.ts';

export function publishingView(maker: Maker) {
  const publish = publishing(maker);
  const { tikTok, instagram, state } = publish;
  const tikTokCaption = captionField(
    tikTok,
    ...([t('cr_gr_tk_caption'), t('cr_gr_tk_caption_hint'), publish.keep] as const),
  );
  const instagramCaption = captionField(
    instagram,
    t('w:carousel.publish.caption'),
    t('w:carousel.publish.captionHint'),
    publish.keep,
  );
  const tikTokTime = timeField(tikTok, publish.keep);
  const instagramTime = timeField(instagram, publish.keep);

  function when(on: Outlet, time: HTMLElement) {
    const mode = select(
      [
        { value: 'now', label: t('ck_publish_now') },
        { value: 'schedule', label: t('ck_schedule_later') },
      ],
      on.isScheduled ? 'schedule' : 'now',
      { ariaLabel: t('ck_schedule_later'), disabled: on.isWorking },
    );
    mode.onchange = () => {
      on.isScheduled = mode.value === 'schedule';
      publish.keep();
      maker.paint();
    };
    return [mode, on.isScheduled && time];
  }
  const said = ({ message, isTrouble }: Outlet) =>
    message && h('p', { role: isTrouble ? 'alert' : 'status', class: isTrouble ? 'ck-error' : '' }, message);
  const openPost = (url: string) =>
    url && button(t('ck_open_post'), () => maker.ctx.openOutside(url), { icon: 'external', small: true });

  function tikTokAccount() {
    const username = asText(state.connection?.username).replace(/^@/, '');
    return username && h('p.ns-faint', t('cr_gr_tk_account', { username: inOwnDirection(`@${username}`) }));
  }

  function tikTokBox(show: Slideshow) {
    const { isUnavailable, way } = tikTokWay(state.connection);
    const isLinked = way === 'publish' || way === 'draft';
    const { isWorking, isScheduled } = tikTok;
    const [label, act] = {
      publish: [
        t(isScheduled ? 'cr_gr_tk_schedule' : 'ck_tiktok_publish'),
        () => publish.publishTikTok(show),
      ] as const,
      draft: [t('cr_gr_tk_send'), () => publish.sendDraft(show)] as const,
      reconnect: [t('cr_gr_tk_reconnect'), publish.connectTikTok] as const,
      connect: [t('ck_tiktok_connect'), publish.connectTikTok] as const,
    }[way];
    return h(
      '.ns-card.ns-stack',
      h('h4', 'TikTok'),
      isLinked && !isUnavailable && [tikTokAccount(), tikTokCaption.node],
      h(
        '.ns-row.ss-publish',
        way === 'publish' && when(tikTok, tikTokTime),
        button(isWorking ? t('cr_gr_tk_sending') : label, act, {
          kind: 'plain',
          icon: 'send',
          // a slideshow without pictures can't be published yet
          disabled: isWorking || isUnavailable || (isLinked && !picturesOf(show.slides).length),
        }),
      ),
      isUnavailable && h('p.ns-faint', t('ck_tiktok_not_set_up')),
      way === 'draft' && !isUnavailable && h('p.ns-faint', t('cr_gr_tk_direct_scope_hint')),
      said(tikTok),
      postLine(),
    );
  }

  function postLine() {
    const { post } = state;
    if (!post) return null;
    const isBad = ['failed', 'partial', 'cancelled'].includes(post.status) || !!post.error;
    return h(
      '.ns-row',
      h('span.ns-badge', { class: isBad ? 'bad' : 'ok' }, `${t('status')}: ${post.status || 'pending'}`),
      post.scheduledFor && h('span.ns-faint', fmtDate(post.scheduledFor, IN_WORDS)),
      openPost(post.url) || (post.status === 'published' && h('span.ns-faint', t('cr_gr_tk_link_pending'))),
      post.error && post.error !== tikTok.message && h('span.ck-error', post.error),
    );
  }

  function instagramBox(show: Slideshow) {
    const pictures = picturesOf(show.slides).length;
    const { zernio, chosen, outcomes } = state;
    if (!zernio?.isUsable || show.isScript || !pictures) return null;
    const { isWorking, isScheduled } = instagram;
    const title = t('w:carousel.publish.title');
    const connect = t('w:carousel.publish.connect');
    if (!zernio.accounts.length)
      return h(
        '.ns-card.ns-stack',
        h('h4', title),
        h('p.ns-faint', t('w:carousel.publish.noAccounts')),
        h(
          '.ns-row',
          button(connect, publish.connectInstagram, { kind: 'plain', icon: 'send', disabled: isWorking }),
        ),
        said(instagram),
      );
    const label = isScheduled ? t('w:carousel.publish.schedule') : title;
    return h(
      '.ns-card.ns-stack',
      h('h4', title),
      pictures > 10 && h('p.ns-faint', t('w:carousel.userImages.igCap')),
      h(
        '.ss-chips',
        { role: 'group', ariaLabel: t('w:carousel.publish.accounts') },
        zernio.accounts.map(({ id, name, isLost }) =>
          h(
            'button.ss-chip',
            {
              type: 'button',
              ariaPressed: String(chosen.includes(id)),
              onclick: () => publish.toggleAccount(id),
            },
            joined(name, isLost && t('cr_gr_au_reconnect')),
          ),
        ),
        button('', publish.connectInstagram, {
          icon: 'plus',
          small: true,
          title: connect,
          disabled: isWorking,
        }),
      ),
      instagramCaption.node,
      h(
        '.ns-row.ss-publish',
        when(instagram, instagramTime),
        button(isWorking ? t('w:firstgen.publishing') : label, () => publish.publishInstagram(show), {
          kind: 'plain',
          icon: 'send',
          disabled: isWorking || !chosen.length,
        }),
      ),
      said(instagram),
      outcomes.map(({ name, status, error, url }) =>
        h(
          '.ns-row',
          h(
            'span',
            { class: error ? 'ck-error' : '' },
            `${name}: ${error.slice(0, 80) || status || 'pending'}`,
          ),
          openPost(url),
        ),
      ),
    );
  }

  const facts = ({ isScheduled, isWorking, message }: Outlet) => [isScheduled, isWorking, message];
  const part = livePart(
    'ss-boxes',
    () => {
      const { show } = maker.state;
      if (!show?.historyId) return null;
      const pictures = show.isScript ? 0 : picturesOf(show.slides).length;
      return [show.historyId, pictures, state, facts(tikTok), facts(instagram)];
    },
    () => maker.state.show?.historyId && [tikTokBox(maker.state.show), instagramBox(maker.state.show)],
  );
  publish.start();

  return {
    node: part.node,
    update() {
      tikTokCaption.update();
      instagramCaption.update();
      for (const [time, on] of [[tikTokTime, tikTok] as const, [instagramTime, instagram] as const])
        if (time.value !== on.time) time.value = on.time;
      part.update();
    },
  };
}

function captionField(on: Outlet, name: string, placeholder: string, keep: () => void) {
  const most = on.mostInCaption;
  const caption = textarea({
    rows: 2,
    maxLength: most,
    placeholder,
    ariaLabel: name,
    oninput() {
      on.caption = caption.value;
      keep();
      update();
    },
  });
  const counter = h('span.ns-faint', { dir: 'ltr' });
  function update() {
    if (caption.value !== on.caption) caption.value = on.caption;
    counter.textContent = `${caption.value.length}/${most}`;
  }
  update();
  return { node: h('.ns-stack', field(name, caption), counter), update };
}

function timeField(on: Outlet, keep: () => void) {
  const time: HTMLInputElement = input({
    type: 'datetime-local',
    dir: 'ltr',
    ariaLabel: t('cr_gr_tk_choose_time'),
    title: () => t('cr_gr_tk_choose_time'),
    oninput() {
      on.time = time.value;
      keep();
    },
  });
  return time;
}
