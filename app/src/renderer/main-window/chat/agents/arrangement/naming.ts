// Editing names in the sidebar: an agent's display name and the names of sections.
import type { Agent } from '../../../../../shared/records/basics.ts';
import {
  addSection,
  changeSection,
  hasRoomForSection,
  MAX_NAME,
  moveAgent,
  newSectionId,
  sectionOf,
  setAlias,
} from '../../../../../shared/records/sidebar-layout.ts';
import { askName } from '../../../../controls/name-field.ts';
import { $ } from '../../../../shared/element.ts';
import { t, type WordKey } from '../../../../words/lookup.ts';
import { sideFold } from '../../../ground/layout/index.ts';
import { layoutHere, sideChanged, sideLayout } from './open-layout.ts';
import { displayName } from './sorting-and-nesting.ts';

/** Lets the owner change the name that the sidebar shows for an agent. The agent's name on the platform stays. */
export async function renameAgentInSidebar(agent: Agent) {
  const { layout, change } = layoutHere();
  const shown = displayName(layout(), agent);
  const name = await ask(`[data-agent="${CSS.escape(agent.id)}"] .name-line`, shown, 'side_display_name');
  if (name !== null) change((layout) => setAlias(layout, agent.id, name === agent.name ? '' : name));
}

export async function renameSection(id: string) {
  const { layout, change } = layoutHere();
  const shown = sectionOf(layout(), id)?.name ?? '';
  const name = await ask(`[data-section="${id}"] .side-section-toggle`, shown, 'side_section_name');
  if (name) change((layout) => changeSection(layout, id, { name }));
}

/** Adds a section and lets the owner name it. With `agentId`, moves that agent into the new section. */
export async function newSection(agentId = '') {
  if (!hasRoomForSection(sideLayout())) return;
  const id = newSectionId(sideLayout());
  const word = t('side_section_default');
  sideChanged((layout) => {
    addSection(layout, id, word);
    if (agentId && sectionOf(layout, id)) moveAgent(layout, agentId, id);
  });
  await renameSection(id);
}

/** Lets the owner edit a name in its row. Null if the name wasn't changed, or its row isn't shown. */
async function ask(selector: string, value: string, prompt: WordKey) {
  const text = $('agent-list').querySelector<HTMLElement>(selector);
  if (!text) return null;
  if (sideFold.folded()) sideFold.set(false);
  const name = await askName(text, { value, prompt: t(prompt), maxLength: MAX_NAME });
  return name !== value ? name : null;
}
