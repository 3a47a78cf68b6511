import { useState } from 'react';
import { Dialog, Field, TextInput } from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import type { CampaignFolder } from './campaign-records.ts';

interface Props {
  /** Nothing for a new one. */
  folder?: CampaignFolder;
  isBusy: boolean;
  error: string;
  onSave(name: string): unknown;
  onRemove(): unknown;
  onClose(): void;
}

export function FolderDialog({ folder, isBusy, error, onSave, onRemove, onClose }: Props) {
  const { say } = useI18n();
  const [name, setName] = useState(folder?.name ?? '');
  return (
    <Dialog
      title={folder ? say('Manage folder') : say('New folder')}
      busy={isBusy}
      error={error}
      onClose={onClose}
      onSubmit={() => name.trim() && onSave(name.trim())}
      actions={
        <>
          {folder && (
            <button type="button" className="ghost web-start" disabled={isBusy} onClick={onRemove}>
              {say('Remove folder only')}
            </button>
          )}
          <button type="submit" className="primary" disabled={isBusy || !name.trim()}>
            {say('Save')}
          </button>
        </>
      }
    >
      <Field label={say('Folder name')}>
        <TextInput autoFocus required maxLength={120} value={name} onChange={setName} />
      </Field>
      {folder && <p className="ns-faint">{say('Campaigns and drafts remain after removing the folder.')}</p>}
    </Dialog>
  );
}
