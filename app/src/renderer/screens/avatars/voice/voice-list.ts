// The avatar provider's voices and the owner's own. The owner can listen to each before choosing one.
import { asNumber, asRecord, asText, h, listIn, repaint, waitingNote } from '../../host/index.ts';
import { button, icon, note, type Child } from '../../kits/making/index.ts';
import { endMedia } from '../../../shared/end-media.ts';
import { buttons, hint } from '../editor/controls.ts';
import type { Editor } from '../editor/editor.ts';
import { pagedList } from '../pages.ts';
import { openedOutside, site } from '../site.ts';
import { t } from '../words.ts';
import type { Preparation } from './preparation.ts';

interface Voice {
  id: string;
  name: string;
  isOwn: boolean;
  /** "completed" or "error". Anything else means that the voice is still being prepared. */
  status: string;
  sample: string;
}

const readVoice = (value: unknown): Voice => {
  const { value: id, name, kind, status, sample_url } = asRecord(value);
  return {
    id: asText(id),
    name: asText(name),
    isOwn: kind === 'user',
    status: asText(status),
    sample: asText(sample_url),
  };
};

export function voiceList(editor: Editor, preparation: Preparation, onChoice: () => void) {
  const { ctx, config, routes } = editor;
  const node = h('.ns-stack');
  let source: 'stock' | 'user' = config().voice_id ? 'user' : 'stock';
  let playing = '';
  let isMute = false;
  const voices = pagedList(
    ctx,
    async (page) => {
      const answer = await routes.voices(source, page);
      return { items: listIn(answer, 'voices').map(readVoice), total: asNumber(asRecord(answer).total) };
    },
    paint,
  );

  /** For the voice that the avatar uses, `preparation` has a newer state than this list. */
  function statusOf({ id, isOwn, status }: Voice) {
    const seen = preparation.observed();
    if (!isOwn || !seen || seen.voiceId !== id || seen.hasFailed) return status;
    if (seen.state === 'ready') return 'completed';
    return seen.state === 'failed' ? 'error' : seen.status || status;
  }

  function listen(id: string) {
    for (const sound of node.querySelectorAll('audio')) endMedia(sound);
    [playing, isMute] = [id, false];
    paint();
  }
  function pick({ id, isOwn }: Voice) {
    editor.dropRecording();
    editor.change('voice_name', isOwn ? '' : id);
    editor.change('voice_id', isOwn ? id : '');
    paint();
    onChoice();
  }

  function sample({ id, name, sample: address }: Voice, status: string): Child {
    if (status !== 'completed')
      return hint(t(`a:avatarCopy.${status === 'error' ? 'voiceFailed' : 'voicePreparing'}`));
    if (!address) return hint(t('a:avatarCopy.noVoicePreview'));
    const label = t('a:avatarCopy.listenVoice');
    if (id !== playing)
      return button(label, () => listen(id), { icon: 'play', small: true, title: `${label}: ${name}` });
    return h('audio', {
      src: ctx.shown(address),
      controls: true,
      autoplay: true,
      preload: 'none',
      ariaLabel: name,
      onended: () => listen(''),
      onerror: () => {
        if (playing !== id) return;
        listen('');
        isMute = true;
        paint();
      },
    });
  }

  const card = (voice: Voice) => {
    const { voice_id, voice_name } = config();
    const isChosen = voice.id === (voice_id || voice_name);
    const status = statusOf(voice);
    return h(
      'li.av-voice',
      { class: isChosen && 'chosen' },
      h(
        'button',
        {
          type: 'button',
          ariaPressed: String(isChosen),
          disabled: editor.isLocked() || status !== 'completed',
          onclick: () => pick(voice),
        },
        h('span', { dir: 'auto', 'data-row-name': '' }, voice.name),
        isChosen && icon('check', 14),
      ),
      sample(voice, status),
    );
  };

  function content(): Child {
    const { items, isLoading, hasFailed } = voices.state;
    return [
      h(
        '.ns-row',
        buttons(
          t('voice'),
          [
            ['stock', t('a:avatarCopy.stockVoices')],
            ['user', t('a:avatarCopy.personalVoices')],
          ],
          source,
          begin,
        ),
        button(t('refresh'), () => begin(source), { icon: 'refresh', small: true }),
      ),
      h('ul.av-voices', items.map(card)),
      isMute && h('p.failure', { role: 'alert' }, t('a:avatarCopy.voicePreviewFailed')),
      isLoading && waitingNote(t('a:avatarCopy.loadingVoices')),
      hasFailed && [
        h('p.failure', { role: 'alert' }, t('a:avatarCopy.voiceLoadError')),
        h('.ns-row', button(t('request_retry'), voices.retry, { kind: 'plain', small: true })),
      ],
      !isLoading && !hasFailed && !items.length && note(t('a:avatarCopy.noVoices')),
      voices.hasMore() && h('.ns-row', button(t('a:avatarCopy.moreVoices'), voices.more, { kind: 'plain' })),
      source === 'user' && [
        hint(t('a:avatarCopy.personalVoiceHelp')),
        h(
          '.ns-row',
          button(t('a:avatarCopy.openTavusAccount'), () => openedOutside(ctx, site.providerConsole), {
            icon: 'external',
            small: true,
          }),
        ),
      ],
    ];
  }
  function begin(next: 'stock' | 'user') {
    [source, playing, isMute] = [next, '', false];
    return voices.begin();
  }
  function paint() {
    if (ctx.alive && editor.library.memory.open) repaint(node, content);
  }

  let known = config().voice_id;
  return {
    nameOf: (id: string) => voices.state.items.find((voice) => voice.id === id)?.name ?? '',
    draw() {
      // a voice that was just made isn't in the loaded pages, so they are read again
      const isOther =
        config().voice_id !== known &&
        !!config().voice_id &&
        !voices.state.items.some(({ id }) => id === config().voice_id);
      known = config().voice_id;
      if (!voices.state.page || isOther) void begin(isOther ? 'user' : source);
      else paint();
      return node;
    },
    update: paint,
  };
}
