// The ways from an avatar to its visitors: a snippet for websites, a link, and a landing page.
import { copyText } from '../../../shared/copy-text.ts';
import { button, icon, type Child } from '../../kits/making/index.ts';
import { h, isKeyOf, repaint } from '../../host/index.ts';
import { linesOf } from '../config.ts';
import { embedCode, embeddedAvatar } from '../embed/snippet.ts';
import type { Library } from '../library.ts';
import type { Avatar } from '../records.ts';
import { linkTo, site } from '../site.ts';
import { codeOf, t } from '../words.ts';

type Kind = 'embed' | 'link';

const landingErrors = {
  stale_revision: 'cr_av_landing_stale',
  avatar_busy: 'cr_av_landing_busy',
  avatar_origin_restricted: 'cr_av_landing_restricted',
  avatar_publish_required: 'cr_av_landing_publish',
  landing_page_file_limit: 'cr_av_landing_quota',
} as const;

const landingError = (code: string) =>
  t(isKeyOf(landingErrors, code) ? landingErrors[code] : 'cr_av_landing_error');

export function sharePanel({ ctx, routes }: Library, avatar: Avatar): HTMLElement {
  const { id, revision, config, runtime, sharing } = avatar;
  const isRivedo = sharing.engine === 'rivedo' || config.engine === 'rivedo';
  const embedded = isRivedo ? undefined : embeddedAvatar(avatar);
  const snippet = embedded && embedCode(embedded, site.playerScript);
  const link = sharing.status === 'ready' ? linkTo(ctx, sharing.url) : '';
  const panel = h('section.ns-stack.av-share', { ariaLabel: t('cr_av_card_sharing') });

  let copied: Kind | undefined;
  /** A text that couldn't be copied. It is shown, so that the owner can copy it by hand. */
  let manual: { kind: Kind; text: string } | undefined;
  let landingPath = '';
  let isMaking = false;
  let error = '';

  const copy = (kind: Kind, text: string) => async () => {
    const isCopied = await copyText(text);
    copied = isCopied ? kind : undefined;
    manual = isCopied ? undefined : { kind, text };
    paint();
  };

  async function makeLandingPage() {
    if (isMaking) return;
    [isMaking, error] = [true, ''];
    paint();
    try {
      const appId = await routes.makeLandingPage(id, revision);
      if (!/^app_[\da-f]{16}$/.test(appId)) throw new Error('landing_page_failed');
      landingPath = `/apps/${appId}/editor`;
    } catch (failure) {
      error = landingError(codeOf(failure));
    }
    isMaking = false;
    if (ctx.alive) paint();
  }

  function state(): string {
    const missing =
      sharing.status === 'unavailable' ? t('cr_av_share_unavailable') : t('cr_av_share_required');
    if (isRivedo) return link ? t('a:rivedoCopy.share') : missing;
    return snippet ? '' : missing;
  }

  const landing = (): Child => [
    landingPath
      ? h(
          '.ns-row',
          h('p.ck-ok', { role: 'status' }, t('cr_av_landing_ready')),
          button(t('cr_av_landing_open'), () => ctx.openOutside(landingPath), {
            kind: 'plain',
            icon: 'external',
            small: true,
          }),
        )
      : h(
          '.ns-row',
          button(
            t(
              isMaking
                ? 'cr_av_landing_working'
                : runtime.landingAppId
                  ? 'cr_av_landing_edit'
                  : 'cr_av_landing_create',
            ),
            makeLandingPage,
            {
              kind: 'plain',
              icon: 'layers',
              small: true,
              disabled: !runtime.landingAppId && sharing.status !== 'ready',
            },
          ),
        ),
    h('p.ns-faint', t('cr_av_landing_help')),
    landingPath && linesOf(config.allowed_origins).length > 0 && h('p.ns-faint', t('cr_av_landing_origins')),
    error && h('p.failure', { role: 'alert' }, error),
  ];

  function manualBox({ kind, text }: { kind: Kind; text: string }) {
    const box: HTMLTextAreaElement = h('textarea', {
      readOnly: true,
      dir: 'ltr',
      rows: kind === 'embed' ? 5 : 2,
      value: text,
      ariaLabel: t('cr_av_share_manual'),
      onfocus: () => box.select(),
    });
    return [h('p.failure', { role: 'alert' }, t('cr_av_share_manual')), box];
  }

  const paint = () =>
    repaint(panel, () => [
      h(
        '.ns-row',
        !isRivedo &&
          button(copied === 'embed' ? t('copied') : t('cr_av_share_embed'), copy('embed', snippet ?? ''), {
            kind: 'plain',
            icon: 'copy',
            small: true,
            disabled: !snippet,
          }),
        button(copied === 'link' ? t('copied') : t('cr_av_share_link'), copy('link', link), {
          kind: 'plain',
          icon: 'link',
          small: true,
          disabled: !link,
        }),
        link && button(t('cr_av_share_open'), () => ctx.openOutside(link), { icon: 'external', small: true }),
      ),
      copied && h('p.ck-ok', { role: 'status' }, icon('check', 14), ' ', t('copied')),
      state() && h('p.ns-faint', state()),
      sharing.status === 'origin_restricted' && [
        h('p.ns-faint', t('cr_av_share_restricted')),
        h('code', { dir: 'ltr' }, sharing.origin),
      ],
      snippet && revision !== runtime.publishedRevision && h('p.ns-faint', t('cr_av_share_draft')),
      manual && manualBox(manual),
      !isRivedo && id && landing(),
    ]);
  paint();
  return panel;
}
