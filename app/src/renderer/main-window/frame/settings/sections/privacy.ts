import { isBeingPrepared, type DataExport } from '../../../../../shared/records/owner-settings.ts';
import { qv2 } from '../../../../shared/qv2.ts';
import { t, tf } from '../../../../words/lookup.ts';
import { shortDate } from '../../../../words/relative-time.ts';
import { reading } from '../read-state.ts';
import { row, type Row } from '../row.ts';

export function privacyRows(): Row[] {
  const exports = reading(() => qv2.settingsExports());

  async function startExport() {
    try {
      const { status } = await qv2.settingsStartExport();
      exports.take([{ status, requested: '', expires: '' }]);
    } catch (failure) {
      // the refusal may mean that an export is already under way, perhaps started on another device
      void exports.readAgain();
      throw failure;
    }
  }

  return [
    row({
      label: 'set_export',
      about: 'set_export_desc',
      reads: exports,
      status: { id: 'settings-export-status', text: ([latest]) => exportLine(latest) },
      action: {
        id: 'settings-export',
        label: 'set_export_start',
        saves: true,
        locked: ([latest]) => isBeingPrepared(latest),
        run: startExport,
      },
    }),
    row({
      label: 'local_activity_title',
      about: 'set_activity_desc',
      leads: { id: 'settings-activity', to: 'btn-activity' },
    }),
    row({
      label: 'diagnostics',
      about: 'set_diagnostics_desc',
      leads: { id: 'btn-diagnostics', to: 'btn-diagnostics' },
    }),
    row({
      label: 'delete_account',
      about: 'set_delete_account_desc',
      leads: { id: 'settings-delete-account', to: 'btn-page-profile' },
    }),
  ];
}

function exportLine(latest?: DataExport): string {
  if (isBeingPrepared(latest)) return t('set_export_busy');
  if (latest?.status === 'ready') return tf('set_export_ready', { date: shortDate(latest.expires) || '—' });
  return latest?.status === 'failed' ? t('set_export_failed') : '';
}
