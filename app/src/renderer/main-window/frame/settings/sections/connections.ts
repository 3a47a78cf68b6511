import { row, type Row } from '../row.ts';
import { localAiRows } from './local-ai.ts';

export function connectionRows(): Row[] {
  return [
    row({
      label: 'set_services',
      about: 'set_services_desc',
      leads: { id: 'settings-connections', to: 'btn-connections' },
    }),
    row({ label: 'vault_title', about: 'set_vault_desc', leads: { id: 'settings-vault', to: 'btn-vault' } }),
    row({
      label: 'perm_keys_title',
      about: 'perm_keys_hint',
      leads: { id: 'settings-keys', to: 'btn-keys' },
    }),
    row({ label: 'page_api_keys', about: 'set_api_keys_desc', leads: { to: 'btn-page-api-keys' } }),
    ...localAiRows(),
  ];
}
