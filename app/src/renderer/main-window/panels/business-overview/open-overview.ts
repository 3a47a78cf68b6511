// Opens the overview in a panel. Opening another business closes the panel, which also ends the polling.
import './business-overview.css';
import type { Agent } from '../../../../shared/records/basics.ts';
import { listAgent } from '../../chat/agents/index.ts';
import { selectAgent } from '../../chat/conversations/index.ts';
import { businessDisplayName, businesses, qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { openPanel, refreshWith, untilPanelLeaves } from '../../ground/layout/index.ts';
import { openHierarchy } from '../team-structure/index.ts';
import { createBusinessOverview } from './business-overview.ts';
import { fields, list } from './reading.ts';

export { words } from './words.ts';

export function openBusinessOverview() {
  const own = qv2OfOpenBusiness();
  const business = businesses.items.find(({ id }) => id === businesses.selected);
  const body = openPanel('overview_title', { sub: businessDisplayName(business) });
  body.classList.add('overview-layout');
  let roster: unknown[] = [];

  const view = createBusinessOverview(body, {
    businessId: businesses.selected,
    async load() {
      const data = await own.businessOverview();
      if (data.roster) roster = list(fields(data.roster).agents);
      return data;
    },
    onOpenAgent(agentId) {
      // the chat takes the agent's name from the sidebar's list, which may lack this agent
      const agent = roster.find((one) => fields(one).id === agentId);
      if (agent) listAgent(agent as Agent);
      void selectAgent(agentId);
    },
    onManageTeam: openHierarchy,
  });
  refreshWith(view.refresh);
  untilPanelLeaves(view.destroy);
}
