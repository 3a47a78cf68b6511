// The tab for websites: which sites may show the avatar, how long calls may be, and the code to paste into a site.
import { copyText } from '../../../shared/copy-text.ts';
import { asNumber, h } from '../../host/index.ts';
import { button, field, icon } from '../../kits/making/index.ts';
import { linesOf } from '../config.ts';
import { componentCode, embedCode, embeddedAvatar } from '../embed/snippet.ts';
import { sharePanel } from '../sharing/share-panel.ts';
import { site } from '../site.ts';
import { t } from '../words.ts';
import { choice, group, hint, languageChoice, numberBox, textBox } from './controls.ts';
import type { Editor } from './editor.ts';

const MANAGED_LENGTHS = [180, 300, 600];

export function embedTab(editor: Editor) {
  const { open, config, change, library } = editor;
  const { avatar } = open();
  const { isManaged } = library.memory;
  const isRivedo = editor.isRivedo();
  const { language, allowed_origins, max_call_duration, daily_call_limit_per_user } = config();
  const origins = linesOf(allowed_origins);
  const isRestricted = origins.length > 0;

  const websites = () => {
    const isPlain = isRestricted ? 'a:avatarCopy.originsHelp' : 'a:avatarCopy.allWebsitesHelp';
    return [
      field(
        t('a:avatarCopy.origins'),
        choice(
          '',
          [
            { value: 'all', label: t('a:avatarCopy.allWebsites') },
            { value: 'restricted', label: t('a:avatarCopy.selectedWebsites') },
          ],
          isRestricted ? 'restricted' : 'all',
          (value) => change('allowed_origins', value === 'all' ? [] : [''], { isDrawn: true }),
        ),
        t(isManaged ? 'a:avatarCopy.managedOriginsHelp' : isPlain),
      ),
      isRestricted &&
        field(
          t('a:avatarCopy.selectedWebsites'),
          textBox(
            'allowed_origins',
            origins.join('\n'),
            (text) => change('allowed_origins', text.split('\n')),
            { rows: 3, dir: 'ltr', placeholder: t('a:avatarCopy.originsHint') },
          ),
        ),
    ];
  };

  const limits = () =>
    isManaged
      ? h(
          '.av-pair',
          field(
            t('a:avatarCopy.callLength'),
            choice(
              'max_call_duration',
              MANAGED_LENGTHS.map((seconds) => ({
                value: String(seconds),
                label: t('a:avatarCopy.callLengthOption', { minutes: seconds / 60 }),
              })),
              MANAGED_LENGTHS.includes(asNumber(max_call_duration)) ? max_call_duration : 300,
              (value) => change('max_call_duration', Number(value)),
            ),
            t('a:avatarCopy.callLengthHelp'),
          ),
          group(t('a:avatarCopy.daily'), h('p', t('a:avatarCopy.visitorCallsFixed'))),
        )
      : h(
          '.av-pair',
          field(
            t('a:avatarCopy.duration'),
            numberBox('max_call_duration', max_call_duration, (value) => change('max_call_duration', value), {
              min: 60,
              max: isRivedo ? 600 : 3600,
              title: isRivedo && t('a:rivedoCopy.callLength'),
            }),
          ),
          field(
            t('a:avatarCopy.daily'),
            numberBox(
              'daily_call_limit_per_user',
              daily_call_limit_per_user,
              (value) => change('daily_call_limit_per_user', value),
              { min: 1, max: 100 },
            ),
          ),
        );

  return [
    avatar.id && sharePanel(library, avatar),
    field(
      t('cr_av_embed_language'),
      languageChoice(language, (code) => change('language', code), isRivedo),
      isRivedo ? t('a:rivedoCopy.englishOnly') : t('cr_av_embed_language_help'),
    ),
    !isRivedo && websites(),
    limits(),
    codes(editor),
  ];
}

function codes(editor: Editor) {
  const { avatar } = editor.open();
  const embedded = embeddedAvatar(avatar);
  if (!embedded) return hint(t(editor.isRivedo() ? 'a:rivedoCopy.noEmbed' : 'a:avatarCopy.embedHelp'));

  let latest: HTMLElement | undefined;
  const block = (name: 'external' | 'internal', drawing: string, code: string, help?: string) => {
    const label = h('span', t('copy'));
    const copy = button(label, async () => {
      const isCopied = await copyText(code);
      if (latest) latest.textContent = t('copy');
      if (isCopied) (latest = label).textContent = t('copied');
      if (!isCopied) editor.fail(new Error('error'));
    });
    copy.prepend(icon('copy', 14));
    copy.className = 'tiny-btn';
    return h(
      'section.ns-stack',
      { 'data-named-row': '' },
      h('.ns-row', icon(drawing), h('h3.ns-grow', { 'data-row-name': '' }, t(`a:avatarCopy.${name}`)), copy),
      help && hint(help),
      h('pre.ns-code.av-code', { dir: 'ltr', tabIndex: 0, ariaLabel: t(`a:avatarCopy.${name}`) }, code),
    );
  };
  return [
    block('external', 'globe', embedCode(embedded, site.playerScript)),
    block('internal', 'file', componentCode(embedded), t('a:avatarCopy.internalHelp')),
    h(
      '.ns-row',
      button(t('a:avatarCopy.live'), () => editor.goTo('live'), { kind: 'plain', icon: 'camera' }),
    ),
  ];
}
