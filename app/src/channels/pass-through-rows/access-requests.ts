// The owner's answers to agents' requests for outside accounts.
import { route } from '../../shared/platform-path.ts';
import { POST, type Rows } from '../pass-through.ts';

export const accessRequestRows: Rows = {
  'requests:grant': (agent, request, instance) =>
    POST(
      route`/api/agents/${agent}/action-requests/${request}/grant`,
      instance ? { instance_id: instance } : {},
      { settles: request },
    ),
  'requests:dismiss': (agent, request) =>
    POST(route`/api/agents/${agent}/action-requests/${request}/dismiss`, {}, { settles: request }),
};
