// Who works in a workspace, which other systems do, and the workspaces themselves.
import { integrationsView } from './integrations.ts';
import { teamView } from './team.ts';
import { workspacesView } from './workspaces.ts';

export const adminViews = { team: teamView, integrations: integrationsView, settings: workspacesView };
