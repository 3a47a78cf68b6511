import { route } from '../../../../shared/platform-path.ts';
import { endCopies } from '../../../controls/working-copy.ts';
import { Dialog, Field, TextInput, useOneAction, useWorkingCopy } from '../../kit/index.ts';
import { useI18n, useScreen } from '../../runtime/index.ts';
import { useAudience } from '../audience.ts';
import type { CampaignFolder } from './campaign-records.ts';

interface Props {
  /** Undefined for a new folder. */
  folder?: CampaignFolder;
  /** Called after each change, even if it failed, since the platform may have made it all the same. */
  readAgain(): Promise<unknown>;
  onRemoved(): void;
  onClose(): void;
}

export function FolderDialog({ folder, readAgain, onRemoved, onClose }: Props) {
  const { say } = useI18n();
  const { sends } = useAudience().api;
  const copy = useWorkingCopy(
    useScreen().copyOf('campaign folder', folder?.id, route`/api/audience/campaign-folders#${folder?.id}`),
    () => ({
      name: folder?.name ?? '',
    }),
  );
  const { name } = copy.value;
  const { busy, error, run } = useOneAction();

  async function change(step: () => Promise<unknown>) {
    const isDone = await copy.send(async () => {
      const wasDone = await run(async () => void (await step()), undefined, readAgain);
      if (wasDone) endCopies(copy.place);
      return wasDone;
    });
    if (isDone) onClose();
    return isDone;
  }
  const save = (label: string) =>
    change(() => (folder ? sends.renameFolder(folder.id, label) : sends.addFolder(label)));
  const remove = async ({ id }: CampaignFolder) =>
    (await change(() => sends.removeFolder(id))) && onRemoved();

  return (
    <Dialog
      title={folder ? say('Manage folder') : say('New folder')}
      copy={copy}
      busy={busy}
      error={error}
      onClose={onClose}
      onSubmit={() => name.trim() && save(name.trim())}
      actions={
        <>
          {folder && (
            <button type="button" className="ghost web-start" disabled={busy} onClick={() => remove(folder)}>
              {say('Remove folder only')}
            </button>
          )}
          <button type="submit" className="primary" disabled={busy || !name.trim()}>
            {say('Save')}
          </button>
        </>
      }
    >
      <Field label={say('Folder name')}>
        <TextInput
          autoFocus
          required
          maxLength={120}
          value={name}
          onChange={(text) => copy.set({ name: text })}
        />
      </Field>
      {folder && <p className="ns-faint">{say('Campaigns and drafts remain after removing the folder.')}</p>}
    </Dialog>
  );
}
