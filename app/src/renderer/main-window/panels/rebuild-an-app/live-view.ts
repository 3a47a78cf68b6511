// The progress of a capture: its figures, the latest picture and the last screens.
import type { CapturedScreen, CaptureStatus } from '../../../../shared/records/capture.ts';
import { button, el } from '../../../shared/element.ts';
import { fill, h } from '../../../shared/h.ts';
import { localize } from '../../../shared/localized-nodes.ts';
import { t, type CaptureWord } from '../../../words/capture-words.ts';
import { hasPicture, nameOf, openScanPreview } from './scan-preview.ts';

const kindWords = { page: 'sw_page', menu: 'sw_menu', modal: 'sw_modal', variant: 'sw_variant' } as const;
const phases = [
  'opening',
  'settling',
  'collecting',
  'screenshot',
  'uploading',
  'mapping',
  'probing',
] as const;
const endings: Record<string, CaptureWord> = {
  paused: 'sw_paused',
  finishing: 'sw_finishing',
  completed: 'sw_completed',
  stopped: 'sw_stopped',
};

export function createSwitchingLiveView() {
  const figure = (key: CaptureWord) => {
    const number = el('strong', '', '0');
    return {
      number,
      node: h(
        '.sw-figure',
        number,
        el('span', '', () => t(key)),
      ),
    };
  };
  const [captured, queued, probes] = [figure('sw_screens'), figure('sw_queued'), figure('sw_checks')];
  const phase = el('span');
  const address = h('bdi.sw-address', { dir: 'ltr' });
  const mode = el('span', 'sw-mode');
  const latest = button(
    'ghost',
    () => t('sw_latest'),
    () => select(''),
  );
  const enlarge = button(
    '',
    () => t('preview_enlarge'),
    () => {
      openScanPreview(screens, selected || (screens.at(-1)?.id ?? ''));
    },
  );
  const picture = h('img', { draggable: false });
  const nothing = el('p', 'panel-hint');
  const title = h('strong', { dir: 'auto' });
  const place = h('bdi.sw-address', { dir: 'ltr' });
  const facts = el('span', 'sw-facts');
  const list = h('ul.sw-cards');
  const node = h(
    'section.sw-live',
    { hidden: true },
    h(
      'header',
      h(
        'h2',
        h('i.sw-dot', { 'aria-hidden': 'true' }),
        el('span', '', () => t('sw_live_title')),
      ),
      el('p', 'panel-hint', () => t('sw_live_hint')),
    ),
    h('.sw-figures', captured.node, queued.node, probes.node),
    h('p.sw-activity', { role: 'status' }, phase, ' ', address),
    h(
      'figure.sw-preview',
      h('.sw-preview-head', mode, latest, enlarge),
      h('.sw-picture', picture, nothing),
      h('figcaption', title, place, facts),
    ),
    h('h2', () => t('sw_recent')),
    el('p', 'panel-hint', () => t('sw_recent_hint')),
    list,
  );

  let screens: CapturedScreen[] = [];
  let selected = '';
  let shownCapture = '';
  let revision = '';
  let hasCaptured = false;
  const cards = new Map<string, HTMLButtonElement>();

  function select(id: string) {
    selected = id;
    paintPreview();
  }

  function paintPreview() {
    if (!screens.some(({ id }) => id === selected)) selected = '';
    const shown = screens.find(({ id }) => id === selected) ?? screens.at(-1);
    const isPictured = shown !== undefined && hasPicture(shown);
    localize(mode, () => t(selected ? 'sw_selected' : 'sw_latest'));
    latest.hidden = !selected;
    enlarge.disabled = !isPictured;
    picture.hidden = !isPictured;
    nothing.hidden = isPictured;
    if (shown && isPictured && picture.src !== shown.image) picture.src = shown.image;
    localize(nothing, () => t(shown || hasCaptured ? 'sw_no_preview' : 'sw_awaiting_preview'));
    localize(picture, () => `${t('sw_source_saved')}: ${shown ? nameOf(shown) : ''}`, 'alt');
    title.textContent = shown ? nameOf(shown) : '';
    place.textContent = shown?.url ?? '';
    facts.hidden = !shown;
    if (shown)
      localize(
        facts,
        () =>
          `${t(kindWords[shown.kind])} · ${shown.tables} ${t('sw_tables')} · ${shown.forms} ${t('sw_forms')}`,
      );
    for (const [id, card] of cards) card.ariaPressed = String(id === shown?.id);
  }

  function paintCards() {
    const focused = [...cards].find(([, card]) => card === document.activeElement)?.[0];
    for (const [id, card] of cards)
      if (!screens.some((screen) => screen.id === id)) {
        card.closest('li')?.remove();
        cards.delete(id);
      }
    for (const screen of [...screens].reverse()) {
      const { id, parent, kind, image } = screen;
      const card = cards.get(id) ?? button('sw-card', undefined, () => select(id));
      cards.set(id, card);
      const opener = screens.find((one) => one.id === parent);
      fill(
        card,
        hasPicture(screen)
          ? h('img', { src: image, alt: '' })
          : h('span.sw-no-picture', { 'aria-hidden': 'true' }, '▤'),
        h('strong', { dir: 'auto' }, nameOf(screen)),
        el('span', '', () => t(kindWords[kind])),
        opener && el('span', 'sw-opener', () => `${t('sw_related')}: ${nameOf(opener)}`),
      );
      list.append(card.closest('li') ?? h('li', card));
    }
    if (focused) cards.get(focused)?.focus({ preventScroll: true });
  }

  function phaseWord(status: CaptureStatus, isLost: boolean): CaptureWord {
    if (isLost) return 'sw_status_lost';
    if (status.status !== 'running') return endings[status.status] ?? 'sw_idle';
    const known = phases.find((one) => one === status.phase);
    return known ? `sw_${known}` : 'sw_running';
  }

  return {
    node,
    update(status: CaptureStatus & { connection_lost: boolean }) {
      const { capture_id = '', connection_lost } = status;
      node.hidden = !capture_id;
      if (capture_id !== shownCapture) {
        shownCapture = capture_id;
        selected = revision = '';
        cards.clear();
        list.replaceChildren();
      }
      hasCaptured = Boolean(status.captured);
      captured.number.textContent = String(status.captured ?? 0);
      queued.number.textContent = String(status.queued ?? 0);
      probes.number.textContent = String(status.probes ?? 0);
      const word = phaseWord(status, connection_lost);
      if (phase.textContent !== t(word)) localize(phase, () => t(word));
      address.textContent = status.current || status.origin || '';
      screens = status.visual?.screens ?? [];
      const next = JSON.stringify(
        screens.map(({ id, at, title: name, image }) => [id, at, name, image.length]),
      );
      if (next !== revision) {
        revision = next;
        paintCards();
      }
      paintPreview();
      node.classList.toggle('running', status.status === 'running' && !connection_lost);
    },
  };
}
