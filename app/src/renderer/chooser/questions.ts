// The chooser's two dialogs: a new folder, and replacing a file.
import type { ChooserRefusal, Listing } from '../../shared/chooser.ts';
import { $ } from '../shared/element.ts';
import { localize } from '../words/bound-texts.ts';
import { t, tf } from '../words/lookup.ts';
import { ask } from './door.ts';

export const sentenceFor = ({ refusal }: ChooserRefusal) => t(`chooser_${refusal}`);

/** Resolves with the new folder, or with null when the owner cancels. */
export function askForNewFolder(parent: string): Promise<Listing | null> {
  const dialog = $<HTMLDialogElement>('folder-dialog');
  const name = $<HTMLInputElement>('folder-name');
  name.value = $('folder-problem').textContent = '';
  dialog.showModal();
  return new Promise((resolve) => {
    dialog.onclose = () => resolve(null);
    $('folder-cancel').onclick = () => dialog.close();
    $('folder-form').onsubmit = async (event) => {
      event.preventDefault();
      const made = await ask('makeFolder', parent, name.value.trim());
      if ('refusal' in made) return void ($('folder-problem').textContent = sentenceFor(made));
      resolve(made);
      dialog.close();
    };
  });
}

export function mayReplace(name: string): Promise<boolean> {
  const dialog = $<HTMLDialogElement>('replace-dialog');
  localize($('replace-title'), () => tf('chooser_replace_title', { name: `\u2068${name}\u2069` }));
  dialog.returnValue = '';
  dialog.showModal();
  return new Promise((resolve) => (dialog.onclose = () => resolve(dialog.returnValue === 'replace')));
}
