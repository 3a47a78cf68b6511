// A map of the sources: a circle with lines between related ones.
import { shape } from '../../../shared/svg-shape.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { cut } from '../../../../shared/cut.ts';
import { fill, h } from '../../host/index.ts';
import { isReady, sourceName } from '../notebook/source-facts.ts';
import type { TabParts, TabView } from '../notebook/tab-view.ts';
import { t } from '../words.ts';
import { relationsOf, type Speaking } from './related.ts';

const WIDTH = 800;
const HEIGHT = 460;
const MOST_LETTERS = 28;
const RADIUS = HEIGHT / 2 - 60;

const placeOf = (at: number, count: number) => {
  const angle = (2 * Math.PI * at) / count - Math.PI / 2;
  return { x: WIDTH / 2 + RADIUS * Math.cos(angle), y: HEIGHT / 2 + RADIUS * Math.sin(angle) };
};

export function sourceMap({ book }: TabParts): TabView {
  const node = h('.ns-stack');
  const ifDifferent = whenDifferent();

  function draw(speaking: Speaking[]) {
    if (speaking.length < 2) return void fill(node, h('p.empty', t('graph_needs_two')));
    const { sources, lines } = relationsOf(speaking);
    // the map is only as wide as the names need, so that the text stays large
    const longest = Math.max(...sources.map(({ name }) => cut(name, MOST_LETTERS).length));
    const half = Math.min(WIDTH / 2, RADIUS + 24 + 7 * longest);
    const places = sources.map((_, at) => placeOf(at, sources.length));
    const picture = shape('svg', { viewBox: `${WIDTH / 2 - half} 0 ${2 * half} ${HEIGHT}` });
    for (const { from, to, shared } of lines) {
      const [one, other] = [places[from]!, places[to]!];
      picture.append(
        shape('line', {
          x1: String(one.x),
          y1: String(one.y),
          x2: String(other.x),
          y2: String(other.y),
          'stroke-width': String(Math.min(4, 0.6 + shared / 3)),
        }),
      );
    }
    for (const [at, { id, name }] of sources.entries()) picture.append(spot(id, name, places[at]!));
    const hint = t(lines.length === 1 ? 'graph_hint_one' : 'graph_hint', { n: lines.length });
    fill(node, h('p.ns-faint', hint), h('.brain-map', picture));
  }

  /** Draws a source: a spot on the circle, and its name outside the circle, where no lines run. */
  function spot(id: string, name: string, { x, y }: { x: number; y: number }) {
    const open = () => book.showSource(id);
    const group = shape('g', { role: 'button', tabindex: '0', 'aria-label': name });
    const aside = Math.abs(x - WIDTH / 2) < 20 ? 0 : Math.sign(x - WIDTH / 2);
    const label = shape('text', {
      x: String(x + 16 * aside),
      y: String(aside ? y + 4 : y + (y < HEIGHT / 2 ? -16 : 24)),
      'text-anchor': ['end', 'middle', 'start'][aside + 1]!,
      direction: 'ltr',
    });
    label.textContent = cut(name, MOST_LETTERS);
    group.append(shape('circle', { cx: String(x), cy: String(y), r: '9' }), label);
    group.addEventListener('click', open);
    group.addEventListener('keydown', (event) => {
      if (event.key !== 'Enter' && event.key !== ' ') return;
      event.preventDefault();
      open();
    });
    return group;
  }

  function update() {
    const speaking = book.data.sources.filter(isReady).map((source) => ({
      id: source.id,
      name: sourceName(source),
      about: `${source.summary} ${source.isFaqText ? source.faq : ''}`,
    }));
    ifDifferent(speaking, () => draw(speaking));
  }

  update();
  return { node, update };
}
