// From a saved slideshow to TikTok and Instagram. Sign-ins happen in the browser, and the boxes notice them.
import { asRecord, asText, errorText, fmtDate, h, listIn } from '../../../host/index.ts';
import { joined } from '../../../../words/figures.ts';
import { isolated } from '../../../../words/isolated.ts';
import { button, field, input, select, textarea } from '../elements.ts';
import { detailText } from '../generation.ts';
import { livePart } from '../live-part.ts';
import type { Maker } from './maker.ts';
import type { Slideshow } from './records.ts';
import { captionOf, picturesOf, scheduleOf } from './rules.ts';
import { t } from './words.ts';

const SIGN_IN_MS = 4000;
const SIGN_IN_READS = 41;
const POST_MS = 15_000;

interface Account {
  id: string;
  name: string;
  /** It must be connected again before anything goes out on it. */
  isLost: boolean;
}

/** What both boxes have: a caption, now or later, and how the last try went. */
function box(most: number, name: string, placeholder: string) {
  const caption = textarea({
    rows: 2,
    maxLength: most,
    placeholder,
    ariaLabel: name,
    oninput: () => count(),
  });
  const counter = h('span.ns-faint', { dir: 'ltr' });
  const count = () => void (counter.textContent = `${caption.value.length}/${most}`);
  const time = input({
    type: 'datetime-local',
    dir: 'ltr',
    ariaLabel: t('cr_gr_tk_choose_time'),
    title: () => t('cr_gr_tk_choose_time'),
  });
  const captionField = h('.ns-stack', field(name, caption), counter);
  return {
    time,
    captionField,
    text: () => caption.value.trim(),
    setCaption(text: string) {
      caption.value = text;
      count();
    },
    isScheduled: false,
    isWorking: false,
    message: '',
    isTrouble: false,
  };
}

export function publishing(maker: Maker) {
  const { ctx, routes, state } = maker;
  const tikTok = box(2100, t('cr_gr_tk_caption'), t('cr_gr_tk_caption_hint'));
  const instagram = box(2200, t('w:carousel.publish.caption'), t('w:carousel.publish.captionHint'));
  type Box = typeof tikTok;
  let connection: Record<string, unknown> | undefined;
  let post: { status: string; scheduledFor: string; url: string; error: string } | undefined;
  let zernio: { isUsable: boolean; accounts: Account[] } | undefined;
  let chosen: string[] = [];
  /** None is a choice too. */
  let isChosenByHand = false;
  let outcomes: Awaited<ReturnType<typeof routes.publishInstagram>>['targets'] = [];

  async function loadTikTok() {
    connection = await routes.tikTok();
    maker.paint();
    return connection.connected === true;
  }
  async function loadInstagram() {
    const answer = await routes.instagram();
    const accounts = listIn(answer, 'accounts').flatMap((entry): Account[] => {
      const { platform, account_id, display_name, username, status } = asRecord(entry);
      if (platform !== 'instagram') return [];
      const id = asText(account_id);
      const name = asText(display_name) || asText(username) || id;
      return [{ id, name, isLost: status === 'needs_reconnect' }];
    });
    zernio = { isUsable: answer.configured === true && answer.enabled !== false, accounts };
    const kept = chosen.filter((id) => accounts.some((one) => one.id === id));
    chosen =
      kept.length || isChosenByHand ? kept : accounts.filter(({ isLost }) => !isLost).map(({ id }) => id);
    maker.paint();
  }

  const readPost = (told: Record<string, unknown>) => ({
    status: (asText(told.platform_status) || asText(told.status)).toLowerCase(),
    scheduledFor: asText(told.scheduled_for),
    url: asText(told.platform_post_url),
    error: asText(told.error),
  });
  async function loadPost() {
    const { show } = state;
    if (!show?.historyId || connection?.connected !== true) return;
    const told = await routes.tikTokPost(show.historyId).catch(() => undefined);
    if (!told || state.show !== show) return;
    // one that was never published has no status
    if (told.post_id || told.status || told.platform_status) post = readPost(told);
    maker.paint();
  }

  ctx.whenUnsure(loadPost);

  async function working(on: Box, act: () => Promise<string>) {
    if (on.isWorking) return;
    Object.assign(on, { isWorking: true, message: '', isTrouble: false });
    maker.paint();
    try {
      on.message = await act();
    } catch (failure) {
      Object.assign(on, {
        message: failure instanceof Refused ? failure.message : detailText(failure) || errorText(failure),
        isTrouble: true,
      });
    }
    on.isWorking = false;
    maker.paint();
  }
  class Refused extends Error {}

  const connect = (on: Box, address: () => Promise<string>, load: () => Promise<unknown>) =>
    working(on, async () => {
      await ctx.openOutside(await address());
      let left = SIGN_IN_READS;
      const stop = ctx.every(SIGN_IN_MS, async () => {
        const isDone = (await load().catch(() => {})) === true;
        if (isDone || --left <= 0) stop();
        if (!isDone) return;
        on.message = '';
        maker.paint();
      });
      return t('cr_gr_connect_browser');
    });
  const connectTikTok = () => connect(tikTok, routes.tikTokSignIn, loadTikTok);
  const connectInstagram = () => connect(instagram, routes.instagramSignIn, loadInstagram);

  function refuse(on: Box, message: string) {
    Object.assign(on, { message, isTrouble: true });
    maker.paint();
  }

  const sendDraft = ({ historyId }: Slideshow) =>
    working(tikTok, async () => {
      const { message } = await routes.sendDraft(historyId, tikTok.text());
      loadTikTok().catch(() => {});
      return asText(message) || t('cr_gr_tk_sent');
    });

  function publishTikTok(show: Slideshow) {
    const scheduledFor = scheduleOf(tikTok.isScheduled, tikTok.time.value);
    if (scheduledFor === undefined) return refuse(tikTok, t('cr_gr_tk_invalid_schedule'));
    return working(tikTok, async () => {
      const answer = await routes.publishTikTok(show.historyId, { caption: tikTok.text(), scheduledFor });
      const isAccepted = answer.ok === true && !!asText(answer.publish_id);
      const usual = { status: scheduledFor ? 'scheduled' : 'pending', scheduled_for: scheduledFor };
      const given = Object.fromEntries(Object.entries(answer).filter(([, value]) => value));
      const error = isAccepted ? '' : asText(answer.error) || t('cr_gr_tk_publish_failed');
      if (state.show === show)
        post = isAccepted
          ? readPost({ ...usual, ...given })
          : { status: 'failed', scheduledFor: '', url: '', error };
      if (error) throw new Refused(error);
      return asText(answer.message) || t('cr_gr_tk_published');
    });
  }

  function publishInstagram({ historyId }: Slideshow) {
    const scheduledFor = scheduleOf(instagram.isScheduled, instagram.time.value);
    if (!chosen.length) return refuse(instagram, t('w:carousel.publish.selectAccount'));
    if (scheduledFor === undefined) return refuse(instagram, t('cr_gr_tk_invalid_schedule'));
    outcomes = [];
    return working(instagram, async () => {
      const answer = await routes.publishInstagram(historyId, chosen, {
        caption: instagram.text(),
        scheduledFor,
      });
      outcomes = answer.targets;
      if (!answer.isAccepted)
        throw new Refused(
          answer.error || outcomes.find(({ error }) => error)?.error || t('w:carousel.publish.failed'),
        );
      return t(scheduledFor ? 'w:carousel.publish.scheduled' : 'w:carousel.publish.sent');
    });
  }

  function when(on: Box) {
    const mode = select(
      [
        { value: 'now', label: t('w:videoStudio.tiktok.publishNow') },
        { value: 'schedule', label: t('w:videoStudio.tiktok.scheduleLater') },
      ],
      on.isScheduled ? 'schedule' : 'now',
      { ariaLabel: t('w:videoStudio.tiktok.scheduleLater'), disabled: on.isWorking },
    );
    mode.onchange = () => {
      on.isScheduled = mode.value === 'schedule';
      maker.paint();
    };
    return [mode, on.isScheduled && on.time];
  }
  const said = ({ message, isTrouble }: Box) =>
    message && h('p', { role: isTrouble ? 'alert' : 'status', class: isTrouble ? 'ck-error' : '' }, message);
  const openPost = (url: string) =>
    url && button(t('cr_gr_tk_open_post'), () => ctx.openOutside(url), { icon: 'external', small: true });

  function tikTokAccount() {
    const username = asText(connection?.username).replace(/^@/, '');
    return username && h('p.ns-faint', t('cr_gr_tk_account', { username: isolated(`@${username}`) }));
  }

  function tikTokBox(show: Slideshow) {
    const { enabled, configured, connected, can_direct_post, can_upload, needs_reconnect } = connection ?? {};
    const isUnavailable = !!connection && (enabled === false || configured === false);
    const mayPublish = connected === true && can_direct_post === true;
    const mayDraft = connected === true && can_upload === true;
    const isLinked = mayPublish || mayDraft;
    const { isWorking, isScheduled } = tikTok;
    const [label, act] = mayPublish
      ? [t(isScheduled ? 'cr_gr_tk_schedule' : 'cr_gr_tk_publish'), () => publishTikTok(show)]
      : mayDraft
        ? [t('cr_gr_tk_send'), () => sendDraft(show)]
        : [t(connected || needs_reconnect ? 'cr_gr_tk_reconnect' : 'cr_gr_tk_connect'), connectTikTok];
    const isBad = post && (['failed', 'partial', 'cancelled'].includes(post.status) || !!post.error);
    return h(
      '.ns-card.ns-stack',
      h('h4', 'TikTok'),
      isLinked && !isUnavailable && tikTokAccount(),
      isLinked && !isUnavailable && tikTok.captionField,
      h(
        '.ns-row.ss-publish',
        mayPublish && when(tikTok),
        button(isWorking ? t('cr_gr_tk_sending') : label, act, {
          kind: 'plain',
          icon: 'send',
          // a script has nothing to publish yet
          disabled: isWorking || isUnavailable || (isLinked && !picturesOf(show.slides).length),
        }),
      ),
      isUnavailable && h('p.ns-faint', t('cr_gr_tk_not_configured')),
      mayDraft && !mayPublish && !isUnavailable && h('p.ns-faint', t('cr_gr_tk_direct_scope_hint')),
      said(tikTok),
      post &&
        h(
          '.ns-row',
          h(
            'span.ns-badge',
            { class: `ns-badge ${isBad ? 'bad' : 'ok'}` },
            `${t('cr_gr_tk_status')}: ${post.status || 'pending'}`,
          ),
          post.scheduledFor && h('span.ns-faint', fmtDate(post.scheduledFor)),
          openPost(post.url) ||
            (post.status === 'published' && h('span.ns-faint', t('cr_gr_tk_link_pending'))),
          post.error && post.error !== tikTok.message && h('span.ck-error', post.error),
        ),
    );
  }

  function instagramBox(show: Slideshow) {
    const pictures = picturesOf(show.slides).length;
    if (!zernio?.isUsable || show.isScript || !pictures) return null;
    const { isWorking, isScheduled } = instagram;
    const title = t('w:carousel.publish.title');
    if (!zernio.accounts.length)
      return h(
        '.ns-card.ns-stack',
        h('h4', title),
        h('p.ns-faint', t('w:carousel.publish.noAccounts')),
        h(
          '.ns-row',
          button(t('w:carousel.publish.connect'), connectInstagram, {
            kind: 'plain',
            icon: 'send',
            disabled: isWorking,
          }),
        ),
        said(instagram),
      );
    const toggleAccount = (id: string) => () => {
      isChosenByHand = true;
      chosen = chosen.includes(id) ? chosen.filter((one) => one !== id) : [...chosen, id];
      maker.paint();
    };
    const label = isWorking
      ? t('w:firstgen.publishing')
      : isScheduled
        ? t('w:carousel.publish.schedule')
        : title;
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
            { type: 'button', ariaPressed: String(chosen.includes(id)), onclick: toggleAccount(id) },
            joined(name, isLost && t('cr_gr_au_reconnect')),
          ),
        ),
        button('', connectInstagram, {
          icon: 'plus',
          small: true,
          title: t('w:carousel.publish.connect'),
          disabled: isWorking,
        }),
      ),
      instagram.captionField,
      h(
        '.ns-row.ss-publish',
        when(instagram),
        button(label, () => publishInstagram(show), {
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

  const facts = ({ isScheduled, isWorking, message }: Box) => [isScheduled, isWorking, message];
  const part = livePart(
    'ss-boxes',
    () => {
      const { show } = state;
      if (!show?.historyId) return null;
      const pictures = show.isScript ? 0 : picturesOf(show.slides).length;
      return [
        show.historyId,
        pictures,
        connection,
        post,
        zernio,
        chosen,
        outcomes,
        facts(tikTok),
        facts(instagram),
      ];
    },
    () => state.show?.historyId && [tikTokBox(state.show), instagramBox(state.show)],
  );

  maker.onShow((show) => {
    tikTok.setCaption(captionOf(show));
    instagram.setCaption(captionOf(show, 2200));
    Object.assign(instagram, { message: '', isTrouble: false });
    Object.assign(tikTok, { message: '', isTrouble: false });
    outcomes = [];
    post = undefined;
    void loadPost();
  });
  loadTikTok().catch(() => {}); // the box offers to connect, and says then what is wrong
  loadInstagram().catch(() => {});
  ctx.every(POST_MS, loadPost);
  return part;
}
