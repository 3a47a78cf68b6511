// Connects the team view with the rest of the page.
import { $ } from '../../shared/element.ts';
import { storedChoice } from '../../shared/stored-choices.ts';
import { facesChanged, setFaces } from '../card-parts/faces.ts';
import { allChanged, nodeChanged } from '../live-model/board.ts';
import { S } from '../live-model/store.ts';
import { QS } from '../page/environment.ts';
import { paintWallCard } from './cards.ts';
import { wallOrder, wallModel } from './wall-model.ts';
import {
  redrawLinks,
  shapesChanged,
  wallApplyZoom,
  wallPaintAll,
  wallRender,
  wallReveal,
  wallZoom,
} from './team-view.ts';
import { settleShape, TW, wall, wallLoadArrangement } from './wall-state.ts';

/** The window width, in pixels, below which the page shows the team as a list. */
export const LISTED_BELOW = 760;

export function buildTeamView() {
  TW.listed = innerWidth < LISTED_BELOW;
  wallLoadArrangement();
  setFaces(QS.get('faces') ?? storedChoice('agentsLive.faces') ?? '');

  nodeChanged.add((key) => {
    if (!TW.on || !S.ready) return;
    if (key.startsWith('a:')) paintWallCard(key.slice(2));
  });
  allChanged.add(wallPaintAll);
  facesChanged.add(wallPaintAll);
  const follow = () => TW.on && redrawLinks();
  new ResizeObserver(() => {
    wallTopPad();
    follow(); // the cards below have moved, even if their size is the same
  }).observe($('toolbar'));
  new ResizeObserver(follow).observe(wall().inner);

  return {
    show() {
      settleShape();
      shapesChanged.tell();
      TW.on = true;
      wall().shell.hidden = false;
      wallTopPad();
      wallRender();
      wallApplyZoom();
    },
    hide() {
      TW.on = false;
      wall().shell.hidden = true;
    },
    layout: wallRender,
    zoom: wallZoom,
    reveal: wallReveal,
    anchorOf(id: string) {
      const card = TW.cards.get(id)?.el;
      if (!card?.isConnected) return undefined;
      const { left, top, width, height } = card.getBoundingClientRect();
      const stage = $('stage').getBoundingClientRect();
      return { rect: { left: left - stage.left, top: top - stage.top, width, height }, growsToEnd: false };
    },
    focusCard: (id: string) => TW.cards.get(id)?.el.focus({ preventScroll: true }),
    focusFirst() {
      const [first] = wallOrder(wallModel(TW.fold)).filter(({ id }) => !TW.ctx.has(id));
      if (!first) return;
      wallReveal(first.id);
      TW.cards.get(first.id)?.el.focus({ preventScroll: true });
    },
  };
}

/** Keeps the cards below the floating toolbar. */
function wallTopPad() {
  const { offsetTop, offsetHeight } = $('toolbar');
  const below = offsetHeight ? offsetTop + offsetHeight + 14 : 0;
  const pad = TW.listed ? '' : `${Math.max(70, below)}px`;
  $('stage').style.setProperty('--toolbar-room', pad || '0px');
  const { inner, main } = wall();
  const before = inner.style.paddingTop;
  if (before === pad) return;
  inner.style.paddingTop = pad;
  // the toolbar grows when it gets a button for the owner's own arrangement: scroll by the same amount, so that no card
  // moves on the screen
  if (before && TW.shape === 'free') main.scrollTop += Number.parseFloat(pad) - Number.parseFloat(before);
}

export function resizeTeamView() {
  TW.listed = innerWidth < LISTED_BELOW;
  if (!TW.on) return;
  wallRender();
  wallTopPad();
  redrawLinks();
}
