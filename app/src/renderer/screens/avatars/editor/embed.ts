// Where visitors may meet the avatar and for how long, and the texts to paste there.
import { asNumber, h } from '../../host/index.ts';
import { button, field, icon } from '../../kits/making/index.ts';
import { linesOf } from '../config.ts';
import { componentCode, embedCode, embeddedAvatar } from '../embed/snippet.ts';
import { sharePanel } from '../sharing/share-panel.ts';
import { copyQuietly, site } from '../site.ts';
import { A, T } from '../words.ts';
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
    const isPlain = isRestricted ? 'avatarCopy.originsHelp' : 'avatarCopy.allWebsitesHelp';
    return [
      field(
        A('avatarCopy.origins'),
        choice(
          '',
          [
            { value: 'all', label: A('avatarCopy.allWebsites') },
            { value: 'restricted', label: A('avatarCopy.selectedWebsites') },
          ],
          isRestricted ? 'restricted' : 'all',
          (value) => change('allowed_origins', value === 'all' ? [] : [''], { isDrawn: true }),
        ),
        A(isManaged ? 'avatarCopy.managedOriginsHelp' : isPlain),
      ),
      isRestricted &&
        field(
          A('avatarCopy.selectedWebsites'),
          textBox(
            'allowed_origins',
            origins.join('\n'),
            (text) => change('allowed_origins', text.split('\n')),
            { rows: 3, dir: 'ltr', placeholder: A('avatarCopy.originsHint') },
          ),
        ),
    ];
  };

  const limits = () =>
    isManaged
      ? h(
          '.av-pair',
          field(
            A('avatarCopy.callLength'),
            choice(
              'max_call_duration',
              MANAGED_LENGTHS.map((seconds) => ({
                value: String(seconds),
                label: A('avatarCopy.callLengthOption', { minutes: seconds / 60 }),
              })),
              MANAGED_LENGTHS.includes(asNumber(max_call_duration)) ? max_call_duration : 300,
              (value) => change('max_call_duration', Number(value)),
            ),
            A('avatarCopy.callLengthHelp'),
          ),
          group(A('avatarCopy.daily'), h('p', A('avatarCopy.visitorCallsFixed'))),
        )
      : h(
          '.av-pair',
          field(
            A('avatarCopy.duration'),
            numberBox('max_call_duration', max_call_duration, (value) => change('max_call_duration', value), {
              min: 60,
              max: isRivedo ? 600 : 3600,
              title: isRivedo && A('rivedoCopy.callLength'),
            }),
          ),
          field(
            A('avatarCopy.daily'),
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
      T('cr_av_embed_language'),
      languageChoice(language, (code) => change('language', code), isRivedo),
      isRivedo ? A('rivedoCopy.englishOnly') : T('cr_av_embed_language_help'),
    ),
    !isRivedo && websites(),
    limits(),
    codes(editor),
  ];
}

function codes(editor: Editor) {
  const { avatar } = editor.open();
  const embedded = embeddedAvatar(avatar);
  if (!embedded) return hint(A(editor.isRivedo() ? 'rivedoCopy.noEmbed' : 'avatarCopy.embedHelp'));

  let latest: HTMLElement | undefined;
  const block = (name: 'external' | 'internal', drawing: string, code: string, help?: string) => {
    const label = h('span', A('avatarCopy.copy'));
    const copy = button(label, async () => {
      const isCopied = await copyQuietly(code);
      if (latest) latest.textContent = A('avatarCopy.copy');
      if (isCopied) (latest = label).textContent = A('avatarCopy.copied');
      if (!isCopied) editor.fail(new Error('error'));
    });
    copy.prepend(icon('copy', 14));
    copy.className = 'tiny-btn';
    return h(
      'section.ns-stack',
      { 'data-named-row': '' },
      h('.ns-row', icon(drawing), h('h3.ns-grow', A(`avatarCopy.${name}`)), copy),
      help && hint(help),
      h('pre.ns-code.av-code', { dir: 'ltr', tabIndex: 0, ariaLabel: A(`avatarCopy.${name}`) }, code),
    );
  };
  return [
    block('external', 'globe', embedCode(embedded, site.playerScript)),
    block('internal', 'file', componentCode(embedded), A('avatarCopy.internalHelp')),
    h(
      '.ns-row',
      button(A('avatarCopy.live'), () => editor.goTo('live'), { kind: 'plain', icon: 'camera' }),
    ),
  ];
}
