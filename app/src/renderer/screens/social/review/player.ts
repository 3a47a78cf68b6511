// The player of a review: the picture or video, its comments on the timeline, and the box for a new comment.
import { route } from '../../../../shared/platform-path.ts';
import { whileBusy } from '../../../controls/busy-button.ts';
import { openCopy } from '../../../controls/working-copy.ts';
import { iconEl } from '../../../look/icons.ts';
import { onEnter } from '../../../shared/keys.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { joined } from '../../../words/figures.ts';
import { inOwnDirection } from '../../../words/isolate.ts';
import { liveRows } from '../../../shared/rows-by-id.ts';
import { fill, h, setText, takeFilesIn } from '../../host/index.ts';
import { formatTime, icon } from '../../kits/social/index.ts';
import { importVersion } from '../item-fields/import-version.ts';
import { carouselMax } from '../limits/catalog.ts';
import { carouselStrip } from '../preview/carousel-strip.ts';
import type { ReviewComment, Version } from '../records.ts';
import { named, t } from '../words.ts';
import type { Review } from './model.ts';
import { playVideo, type Player } from './playing.ts';
import { uploading } from './uploading.ts';

const PIN_REACH = 2;

export function reviewPlayer(review: Review) {
  const { ctx, hub } = review;
  const uploads = uploading(review, drawUploads);
  let player: Player | undefined;
  /** The second to which the comment being typed will be pinned. */
  let frozenAt: number | undefined;
  let isWhole = false;
  const copy = openCopy<{ text: string; at?: number; isWhole?: boolean }>(
    ctx.copyOf('comment', review.id, route`/api/content/items/${review.id}`),
    { text: '' },
    () => {
      takeBegun();
      drawPlayer();
    },
  );
  ctx.onLeave(copy.leave);

  const media = h('.review-media');
  const pin = h('p.review-pin', { role: 'status', hidden: true });
  const frame = h('.review-frame', media, pin);
  const label = h('p.ns-faint.review-label');
  const progress = h('.review-progress', { role: 'status' });
  const failed = h('p.hub-alert', { role: 'alert', hidden: true });
  const stage = h('.review-stage', frame, h('p.review-drop', { ariaHidden: 'true' }, t('review.dropHere')));
  takeFilesIn(stage, uploads.check);

  const playIcon = h('span');
  const play = h('button.ghost', { type: 'button', onclick: () => player?.toggle() }, playIcon);
  const clock = h('span.review-clock');
  const line: HTMLInputElement = h('input.review-line', {
    type: 'range',
    min: '0',
    step: '0.05',
    oninput: () => player?.seek(Number(line.value)),
  });
  const markers = h('.review-markers');
  const transport = h('.review-transport', { dir: 'ltr' }, play, clock, h('.review-timeline', line, markers));

  const chip = h('button.review-second', { type: 'button', onclick: toggleWhole });
  const box = h('textarea', {
    rows: 2,
    dir: 'auto',
    maxLength: 4000,
    onfocus: freeze,
    oninput: typed,
    onkeydown: onEnter(() => add.click()), // a disabled button does nothing
  });
  const add = h('button', { type: 'submit' }, t('add'));
  const composer = h('form.review-composer', { onsubmit: submit }, chip, box, add);
  const uploadButton = h(
    'button',
    { type: 'button', onclick: uploads.choose },
    icon('upload', 15),
    t('review.uploadVersion'),
  );
  const linkButton = h(
    'button.ghost',
    { type: 'button', onclick: () => importVersion(hub, review.id, uploads.imported) },
    iconEl('link', 15),
    t('review.importLink'),
  );
  const strip = carouselStrip(review, uploads.check);
  const ways = h('.ns-row', uploadButton, linkButton);
  const node = h('.review-player', stage, progress, label, failed, strip.node, transport, composer, ways);

  const whenOtherMedia = whenDifferent();
  const whenPlaying = whenDifferent();
  const marks = liveRows<ReviewComment>(markers, ({ id }) => {
    const row = h('button.review-marker', { type: 'button', onclick: () => pickId(id) });
    const whenOther = whenDifferent();
    return {
      row,
      update(comment) {
        const { version, selected } = review.derived();
        const facts = [comment, total(), version?.id, selected?.id === id];
        whenOther(facts, () => {
          const at = Math.min(1, (comment.seconds ?? 0) / total());
          row.style.insetInlineStart = `${at * 100}%`;
          row.ariaLabel = t('review.seekTo', { t: formatTime(comment.seconds) });
          row.dataset.status = comment.status;
          row.classList.toggle('earlier', comment.version !== version?.id);
          row.classList.toggle('selected', selected?.id === id);
        });
      },
    };
  });

  const time = () => player?.time() ?? 0;
  const total = () => player?.length() || review.derived().version?.seconds || 0;
  /** Whether comments can belong to a second of the video: not on a picture, nor on a video that can't be played. */
  const hasSeconds = () => !!player && !player.isBroken();

  function pickId(id: string) {
    const comment = review.derived().comments.find((one) => one.id === id);
    if (comment) pick(comment);
  }
  function pick({ id, seconds }: ReviewComment) {
    review.select(id);
    if (seconds !== null) player?.seek(seconds);
  }

  function freeze() {
    player?.pause();
    // keeps the second at which typing began, even if the owner clicks elsewhere meanwhile
    if (frozenAt === undefined || !box.value.trim()) frozenAt = time();
    drawTime();
  }
  function typed() {
    if (frozenAt === undefined) freeze(); // the owner has begun another comment without leaving the box
    keep();
    drawComposer();
  }
  function toggleWhole() {
    isWhole = !isWhole;
    keep();
    drawTime();
  }
  function keep() {
    const text = box.value;
    copy.change(text.trim() ? { text, at: frozenAt, isWhole } : { text: '' });
  }
  function takeBegun() {
    const begun = copy.value();
    box.value = begun.text;
    frozenAt = begun.at;
    isWhole = !!begun.isWhole;
  }

  function submit(event: Event) {
    event.preventDefault();
    const { version } = review.derived();
    const body = box.value.trim();
    if (!version || !body) return;
    const at = frozenAt ?? time();
    const isPinned = !isWhole && hasSeconds();
    const comment = {
      body,
      version_id: version.id,
      t_seconds: isPinned ? Math.round(at * 100) / 100 : null,
    };
    const send = () =>
      review.change(async () => {
        const id = await hub.calls.addComment(review.id, comment, review.state.detail?.comments);
        if (box.value.trim() === body) box.value = '';
        frozenAt = undefined;
        isWhole = false;
        keep();
        review.select(id);
      });
    void whileBusy(add, () => copy.send(send));
  }

  function drawMedia(version: Version | undefined) {
    player?.end();
    const isFirst = !media.hasChildNodes();
    player = undefined;
    frozenAt = undefined;
    if (isFirst) takeBegun();
    if (!version) return void fill(media, h('p.empty', t('review.noVideo')));
    const { isPicture, poster, width, height } = version;
    frame.style.setProperty('--ratio', width && height ? `${width} / ${height}` : '9 / 16');
    if (isPicture) return void fill(media, h('img', { src: ctx.media(version.media || poster), alt: '' }));
    const video = h('video', {
      src: ctx.media(version.media),
      poster: poster && ctx.media(poster),
      preload: 'metadata',
      playsInline: true,
    });
    player = playVideo(video, { moved: drawTime, changed: drawPlayer });
    fill(media, video);
  }

  /** Redraws after the player has started, stopped, learned its length or failed. */
  function drawPlayer() {
    if (ctx.signal.aborted) return;
    const isPlaying = !!player?.isPlaying();
    whenPlaying(isPlaying, () => {
      fill(playIcon, iconEl(isPlaying ? 'pause' : 'play', 16));
      play.ariaLabel = t(isPlaying ? 'review.pause' : 'review.play');
    });
    if (player?.isBroken() && !media.querySelector('.empty'))
      media.append(h('p.empty.review-broken', { role: 'alert' }, t('review.cantPlay')));
    transport.hidden = !hasSeconds();
    const { comments } = review.derived();
    marks.show(total() ? comments.filter(({ seconds }) => seconds !== null) : []);
    drawComposer();
    drawTime();
  }

  let shownAt = '';
  /** Runs for every frame of a playing video, so it changes the page only when the shown time has changed. */
  function drawTime() {
    const [now, end] = [time(), total()];
    const second = isWhole || !hasSeconds() ? t('review.wholeVersion') : formatTime(frozenAt ?? now);
    const text = `${formatTime(now)} / ${formatTime(end)}`;
    drawPin(now);
    if (shownAt === `${text} ${second}`) return;
    shownAt = `${text} ${second}`;
    clock.textContent = text;
    line.max = String(end || 1);
    line.value = String(Math.min(now, end));
    line.ariaLabel = t('review.seekTo', { t: formatTime(now) });
    chip.textContent = second;
    chip.ariaPressed = String(isWhole);
  }

  let pinned: ReviewComment | undefined;
  function drawPin(now: number) {
    const near = pinned && pinned.seconds !== null && Math.abs(pinned.seconds - now) < PIN_REACH;
    const text = near ? `${formatTime(pinned!.seconds)} · ${pinned!.body}` : '';
    setText(pin, text);
    if (pin.hidden !== !text) pin.hidden = !text;
  }

  function drawComposer() {
    const { version } = review.derived();
    const isPicture = !!version?.isPicture;
    chip.hidden = isPicture;
    chip.disabled = !hasSeconds();
    chip.dataset.tip = t('review.wholeVersion');
    box.disabled = !version;
    box.placeholder = box.ariaLabel = t(hasSeconds() ? 'review.commentPlaceholder' : 'review.commentWhole');
    add.disabled = !version || !box.value.trim();
  }

  function drawUploads() {
    if (ctx.signal.aborted || !review.state.detail) return;
    const { progress: share, batch } = uploads.state;
    const isBusy = share !== undefined;
    uploadButton.disabled = linkButton.disabled = isBusy;
    strip.update(isBusy, carouselMax(uploads.state.catalog, review.state.detail.item.platforms));
    const text =
      share === 'checking'
        ? t('review.processing')
        : isBusy
          ? t('review.uploading', { p: Math.round(share * 100) })
          : review.derived().isPending && t('review.versionUploading');
    const bar = typeof share === 'number' && h('span.meter', { style: { '--filled': `${share * 100}%` } });
    fill(progress, batch && h('p', t('slides.uploading', { ...batch })), text && h('p', text), bar);
  }

  function update() {
    const { item } = review.state.detail!;
    const { version, failed: broken, selected } = review.derived();
    whenOtherMedia([version?.id, version?.isPicture ? version.media || version.poster : ''], () =>
      drawMedia(version),
    );
    const source = version && named('review.uploadedBy', version.source, '');
    label.textContent = version
      ? joined(t('version', { n: version.number }), source, version.note && inOwnDirection(version.note))
      : '';
    failed.hidden = !broken;
    failed.textContent = broken ? t('review.versionFailed', { n: broken.filename, e: broken.error }) : '';
    pinned = selected;
    uploadButton.hidden = item.kind === 'carousel';
    strip.node.hidden = item.kind !== 'carousel';
    drawPlayer();
    drawUploads();
  }

  ctx.onLeave(() => player?.end());
  return { node, update, pick };
}
