// The header above a group of agents.
import { setCollapsed } from '../../../../../shared/records/sidebar-layout.ts';
import { menuButton, offerMenu } from '../../../../controls/floating-menu.ts';
import { iconEl } from '../../../../look/icons.ts';
import { button, el } from '../../../../shared/element.ts';
import { formatNumber } from '../../../../words/figures.ts';
import { lookupLanguage, t } from '../../../../words/lookup.ts';
import { keptRow } from '../kept-rows.ts';
import { dragSection, takeAgents } from './arrangement-drag.ts';
import { mainListMenu, sectionMenu } from './arrangement-menus.ts';
import { renameSection } from './naming.ts';
import { sideChanged } from './open-layout.ts';
import type { AgentGroup } from './sorting-and-nesting.ts';

/** The header of a group. It is built once and then updated in place, so that its button keeps the focus. */
export function groupHeader({ key, kind, label, collapsed, agents }: AgentGroup): HTMLElement {
  const header = keptRow(`header ${key}`, { key, kind, language: lookupLanguage() }, buildHeader);
  const write = (selector: string, text: string) => {
    const part = header.querySelector(selector);
    if (part && part.textContent !== text) part.textContent = text;
  };
  write('.side-section-name', label);
  write('.side-section-count', formatNumber(agents.length));
  header.classList.toggle('collapsed', collapsed);
  header.querySelector('button.side-section-toggle')?.setAttribute('aria-expanded', String(!collapsed));
  return header;
}

export function emptySectionNote(id: string): HTMLElement {
  return keptRow(`empty ${id}`, t('side_section_empty'), (words) => {
    const note = el('p', 'side-empty', words);
    takeAgents(note, id);
    return note;
  });
}

function buildHeader({ key, kind }: Pick<AgentGroup, 'key' | 'kind'>) {
  const header = el('div', 'side-section');
  header.dataset.section = key;
  const folds = kind === 'section' || kind === 'main';
  const fold = () => {
    const collapsed = !header.classList.contains('collapsed');
    sideChanged((layout) => setCollapsed(layout, key, collapsed));
  };
  const title = folds ? button('side-section-toggle', undefined, fold) : el('h3', 'side-section-toggle');
  title.append(el('bdi', 'side-section-name'), el('span', 'side-section-count'));
  header.append(title);

  if (kind !== 'fixed') takeAgents(header, key);
  if (folds) {
    title.append(iconEl('chevron', 12));
    const menu = () => (kind === 'main' ? mainListMenu() : sectionMenu(key));
    header.append(menuButton('side-more', menu, () => t('side_section_options')));
    offerMenu(header, menu);
  }
  if (kind === 'section') {
    dragSection(header, key);
    header.onkeydown = (event) => void (event.key === 'F2' && renameSection(key));
  }
  return header;
}
