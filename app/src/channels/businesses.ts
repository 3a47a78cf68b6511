/** Lists, opens, creates and renames businesses, moves agents between them, and reads and saves notes about them. */
import {
  accountApi,
  addBusiness,
  listBusinesses,
  openBusiness,
  readBusinessOverview,
  selectBusiness,
} from '../session/open-business.ts';
import { loadConfig } from '../settings/settings-record.ts';
import { segment } from '../shared/platform-path.ts';
import { answer } from './registry.ts';

const all = '/api/agents/businesses';
const one = (id: string) => `${all}/${segment(id)}`;

export function registerBusinessChannels() {
  answer('business:list', () => listBusinesses());
  answer('business:open', openBusiness);
  answer('business:select', selectBusiness);
  answer('business:overview', readBusinessOverview);
  answer('business:save', (name = '', id) =>
    id ? accountApi('PATCH', one(id), { name }) : addBusiness(name),
  );
  answer('business:move', (agent, id) => accountApi('PUT', `${one(id)}/agents/${segment(agent)}`, {}));
  answer('business:all', () => {
    const lang = encodeURIComponent(loadConfig().ui_language || 'en');
    return accountApi('GET', `${all}/overview?lang=${lang}`, undefined, 60_000);
  });
  answer('business:file', (id) => accountApi('GET', `${one(id)}/file`, undefined, 40_000));
  answer('business:file-save', (id, changes = {}) => accountApi('PATCH', `${one(id)}/file`, changes, 40_000));
  answer('business:matter-save', (id, matter, changes = {}) =>
    accountApi('PATCH', `${one(id)}/matters/${segment(matter)}`, changes),
  );
}
