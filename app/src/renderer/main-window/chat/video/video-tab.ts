// The tab for videos in the side pane. Progress is updated in place, so that a video that is playing isn't interrupted.
import type { RenderedVideo, VideoExport, VideoProgress } from '../../../../shared/records/video.ts';
import { iconEl } from '../../../look/icons.ts';
import { button, el } from '../../../shared/element.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { localize } from '../../../words/bound-texts.ts';
import { fixed } from '../../../words/figures.ts';
import { isolate } from '../../../words/isolate.ts';
import { t, tf } from '../../../words/lookup.ts';
import { sidePane } from '../../ground/layout/index.ts';
import type { Renders } from './renders.ts';

const ID = 'video';
const MEBIBYTE = 1_048_576;

const boxes = new Map<string, ReturnType<typeof progressBox>>();
let shown: { video: RenderedVideo; element: HTMLElement } | undefined;

/** Updates the tab, which comes to the front only when a render begins or a video is finished. */
export function paintVideoTab({ running, finished }: Renders) {
  for (const [id, box] of boxes) {
    if (running.some((render) => render.id === id)) continue;
    box.element.remove();
    boxes.delete(id);
  }
  if (!finished) {
    shown?.element.remove();
    shown = undefined;
  }
  if (!running.length && !finished) return closeTab();

  for (const render of running) {
    let box = boxes.get(render.id);
    if (!box) {
      boxes.set(render.id, (box = progressBox()));
      openTab().insertBefore(box.element, shown?.element ?? null);
    }
    box.paint(render);
  }
  if (finished && finished !== shown?.video) {
    shown?.element.remove();
    shown = { video: finished, element: openTab().appendChild(finishedVideo(finished)) };
  }
}

/** Pauses the videos when their tab is hidden. */
export function pauseWhenUnseen() {
  if (!sidePane.shows(ID)) shown?.element.querySelectorAll('video').forEach((player) => player.pause());
}

function openTab(): HTMLElement {
  if (sidePane.bodyOf(ID)) return sidePane.show(ID)!;
  const body = sidePane.open({ id: ID, title: () => t('video_pane_title'), icon: 'play' });
  body.classList.add('video-pane');
  return body;
}

function closeTab() {
  if (sidePane.shows(ID)) sidePane.hide();
  sidePane.closeTab(ID);
}

function progressBox() {
  const element = el('div', 'video-render');
  const name = el('h3');
  const line = el('p', 'muted');
  const bar = Object.assign(el('progress'), { max: 100, ariaLabelledByElements: [name] });
  element.append(name, line, bar);
  return {
    element,
    paint({ title, fraction = 0 }: VideoProgress) {
      const percent = Math.round(fraction * 100);
      localize(name, () => title || t('video_pane_title'));
      localize(line, () => tf('video_rendering', { percent }));
      bar.value = percent;
    },
  };
}

function finishedVideo({ title, outputs }: RenderedVideo) {
  const element = el('section', 'video-finished');
  element.append(
    el('h3', '', () => title || t('video_pane_title')),
    ...outputs.map(exportCard),
  );
  return element;
}

function exportCard({ aspect, path, view_url, duration_s, size_bytes, width, height }: VideoExport) {
  const player = Object.assign(el('video'), {
    controls: true,
    playsInline: true,
    preload: 'metadata',
    src: view_url,
  });
  if (width && height) player.style.aspectRatio = `${width} / ${height}`;
  player.onerror = () => player.replaceWith(el('p', 'empty', () => t('video_unplayable')));

  const facts = { seconds: Math.round(duration_s), size: fixed(size_bytes / MEBIBYTE, 1) };
  const showFile = button('ghost tiny-btn', undefined, () => qv2.activityShow(path));
  showFile.append(
    iconEl('folder', 14),
    el('span', '', () => t('show_in_folder')),
  );
  const caption = el('figcaption');
  caption.append(
    el('span', 'muted', () => `${isolate(aspect)} · ${tf('video_done_seconds', facts)}`),
    showFile,
  );
  const card = el('figure', 'video-export');
  card.append(player, caption);
  return card;
}
