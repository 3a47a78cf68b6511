import type { Speech } from '../runtime/index.ts';

export const templateCategories = (say: Speech['say']) => [
  { id: 'general', label: say('General') },
  { id: 'sales', label: say('Sales') },
  { id: 'service', label: say('Service') },
  { id: 'appointments', label: say('Appointments') },
  { id: 'events', label: say('Events') },
];
