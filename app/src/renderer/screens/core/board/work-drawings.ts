// The small moving drawing that a tile shows until there is a result. Each kind of work has one.
import { iconEl } from '../../../look/icons.ts';
import { h } from '../../host/index.ts';
import type { WorkKind } from './card.ts';

const SCENES = { site: 7, film: 5, draw: 0, lines: 7, chart: 7, wave: 17, rings: 3 } as const;

const SCENE_OF: Partial<Record<WorkKind, keyof typeof SCENES>> = {
  site: 'site',
  app: 'site',
  video: 'film',
  image: 'draw',
  social: 'draw',
  mail: 'lines',
  document: 'lines',
  research: 'chart',
  phone: 'wave',
};

const ICONS: Record<WorkKind, string> = {
  video: 'video',
  mail: 'mail',
  social: 'share',
  phone: 'phone',
  app: 'grid',
  site: 'globe',
  work: 'star',
  whatsapp: 'message',
  image: 'image',
  research: 'search',
  document: 'file',
};

const DRAWING =
  '<svg viewBox="0 0 160 100" fill="none"><circle pathLength="100" cx="80" cy="50" r="32"/><path pathLength="100" d="M58 60a22 22 0 0 1 44 0"/><path pathLength="100" d="M66 50h28"/><path pathLength="100" d="M80 30v40"/></svg>';

export function drawingOfWork(kind: WorkKind): HTMLElement {
  const name = SCENE_OF[kind] ?? 'rings';
  const pieces = Array.from({ length: SCENES[name] }, (_, at) => h('i', { style: { '--at': String(at) } }));
  const scene = h('div.core-scene', { class: name, ariaHidden: 'true' }, pieces);
  if (name === 'draw') scene.innerHTML = DRAWING;
  return scene;
}

export const kindIcon = (kind: WorkKind, size = 16) => iconEl(ICONS[kind], size);
