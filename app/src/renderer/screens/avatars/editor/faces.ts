// The ready-made faces that the avatar provider offers, some with a short film in which the face talks.
import { asNumber, asRecord, asText, h, listIn, repaint, waitingNote } from '../../host/index.ts';
import { button, icon, note, type Child } from '../../kits/making/index.ts';
import { endMedia } from '../../../shared/end-media.ts';
import { pagedList } from '../pages.ts';
import { t } from '../words.ts';
import type { Editor } from './editor.ts';

interface Face {
  id: string;
  name: string;
  isReady: boolean;
  isOwn: boolean;
  imageUrl: string;
  videoUrl: string;
}

const readFace = (value: unknown): Face => {
  const { id, name, status, type, image_url, video_url } = asRecord(value);
  return {
    id: asText(id),
    name: asText(name),
    isReady: status === 'completed',
    isOwn: type === 'user',
    imageUrl: asText(image_url),
    videoUrl: asText(video_url),
  };
};

const nameOf = ({ name }: Face) => name || t('a:avatarCopy.unnamedFace');

export function facePicker(editor: Editor) {
  const { ctx, config, routes, library } = editor;
  const section = h('section.ns-stack', { ariaLabel: t('a:avatarCopy.face') });
  let playing = '';
  const faces = pagedList(
    ctx,
    async (page) => {
      const answer = await routes.faces(page);
      const items = listIn(answer, 'faces').map(readFace);
      return { items, total: asNumber(asRecord(answer).total) || items.length };
    },
    paint,
  );

  function photo(face: Face) {
    const { id, imageUrl, videoUrl } = face;
    if (id === playing)
      return h(
        '.av-face-photo',
        h('video', {
          src: ctx.shown(videoUrl),
          poster: ctx.shown(imageUrl),
          controls: true,
          autoplay: true,
          playsInline: true,
          onended: () => play(''),
        }),
      );
    const picture = h('img', {
      src: ctx.shown(imageUrl),
      alt: '',
      loading: 'lazy',
      referrerPolicy: 'no-referrer',
      onerror: () => void (picture.hidden = true),
    });
    const label = t('a:avatarCopy.previewFace');
    return h(
      '.av-face-photo',
      { onclick: ({ target }) => (target as Element).closest('button') ?? choose(face) },
      icon('person', 28),
      imageUrl && picture,
      videoUrl &&
        button('', () => play(id), { icon: 'play', small: true, title: `${label}: ${nameOf(face)}` }),
    );
  }

  function play(id: string) {
    for (const film of section.querySelectorAll('video')) endMedia(film);
    playing = id;
    paint();
  }

  const mayChoose = ({ isReady }: Face) => isReady && !editor.isLocked();
  function choose(face: Face) {
    if (!mayChoose(face)) return;
    editor.change('face_id', face.id);
    paint();
  }

  const card = (face: Face) => {
    const isChosen = face.id === config().face_id;
    const kind = !face.isReady ? 'preparingFace' : face.isOwn ? 'personalFace' : 'readyFace';
    return h(
      'li.av-face',
      { class: isChosen && 'chosen' },
      photo(face),
      h(
        'button',
        {
          type: 'button',
          ariaPressed: String(isChosen),
          disabled: !mayChoose(face),
          onclick: () => choose(face),
        },
        h(
          'span',
          h('span', { dir: 'auto', 'data-row-name': '' }, nameOf(face)),
          h('span.ns-faint', t(`a:avatarCopy.${kind}`)),
        ),
        isChosen && icon('check', 14),
      ),
    );
  };

  function content(): Child {
    const { items, isLoading, hasFailed } = faces.state;
    const chosen = asText(config().face_id);
    const name = items.find(({ id }) => id === chosen)?.name || t('a:avatarCopy.savedFace');
    const head = [
      h('div', h('h3', t('a:avatarCopy.face')), h('p.ns-faint', t('a:avatarCopy.faceHelp'))),
      chosen &&
        h(
          'p.ck-ok',
          { role: 'status' },
          icon('check', 14),
          ` ${t('a:avatarCopy.selectedFace')}: `,
          h('bdi', name),
        ),
    ];
    if (!library.memory.isConnected) return [head, note(t('a:avatarCopy.connection_required'), 'warn')];
    return [
      head,
      h('ul.av-faces', items.map(card)),
      isLoading && waitingNote(t('a:avatarCopy.loadingFaces')),
      hasFailed && [
        h('p.failure', { role: 'alert' }, t('a:avatarCopy.faceLoadError')),
        h('.ns-row', button(t('request_retry'), faces.retry, { kind: 'plain', small: true })),
      ],
      !isLoading && !hasFailed && !items.length && note(t('a:avatarCopy.noFaces')),
      faces.hasMore() && h('.ns-row', button(t('a:avatarCopy.moreFaces'), faces.more, { kind: 'plain' })),
    ];
  }
  function paint() {
    if (ctx.alive && library.memory.open) repaint(section, content);
  }

  /** Draws the faces. Pages of faces that are already loaded aren't read again. */
  return () => {
    if (!faces.state.page && library.memory.isConnected) void faces.load(1);
    else paint();
    return section;
  };
}
