// Dragging agents and sections in the sidebar, and what dropping them does.
import { moveAgent, putSectionBefore } from '../../../../../shared/records/sidebar-layout.ts';
import { dragAs, takeDrops } from '../../../../controls/dragging.ts';
import { state } from '../../../ground/window-state.ts';
import { sideChanged } from './open-layout.ts';
import { dropBefore } from './sorting-and-nesting.ts';

const AGENT = 'text/x-qv-agent';
const SECTION = 'text/x-qv-section';

/** Lets the owner drag an agent's row, and drop other agents on it if it has a `data-list`. */
export function dragAgent(row: HTMLElement, ownId: string) {
  dragAs(row, AGENT, ownId);
  const drop = (agentId: string) => {
    const { list = '' } = row.dataset;
    const roster = state.roster.agents;
    if (agentId !== ownId)
      sideChanged((layout) => dropBefore(layout, roster, { agentId, targetId: ownId, list }));
  };
  takeDrops(row, AGENT, drop, () => Boolean(row.dataset.list));
}

export function takeAgents(zone: HTMLElement, list: string) {
  takeDrops(zone, AGENT, (agentId) => sideChanged((layout) => moveAgent(layout, agentId, list)));
}

export function dragSection(header: HTMLElement, ownId: string) {
  dragAs(header, SECTION, ownId);
  takeDrops(header, SECTION, (sectionId) => {
    if (sectionId !== ownId) sideChanged((layout) => putSectionBefore(layout, sectionId, ownId));
  });
}
