// The tabs about people and connections: the team, other systems, and the workspaces themselves.
import { integrationsView } from './integrations.ts';
import { teamView } from './team.ts';
import { workspacesView } from './workspaces.ts';

export const adminViews = { team: teamView, integrations: integrationsView, settings: workspacesView };
