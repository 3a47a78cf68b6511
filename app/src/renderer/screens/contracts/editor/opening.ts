// Opens the editor with something new, a draft, a copy of a contract, or a template.
import type { Contract, ContractFile, Spec, Template } from '../records.ts';
import { withoutPeople } from '../records.ts';
import type { Shell } from '../shell.ts';
import { blankSpec, newEditor, type Editor } from './state.ts';

type Opening =
  | { mode: 'new' }
  | { mode: 'edit' | 'copy'; contract: Contract }
  | { mode: 'template' | 'template-edit'; template: Template };

export async function openEditor(shell: Shell, opening: Opening) {
  const { state } = shell;
  if (!state.wid || !shell.canEdit() || !(await shell.mayLeaveEditor())) return;
  const isWanted = shell.beginOpening();
  await shell.attempt(async () => {
    const editor = await editorFor(shell, opening);
    if (isWanted() && editor.wid === state.wid) shell.showEditor(editor);
  });
}

async function editorFor({ api, state, workspace, ctx }: Shell, opening: Opening): Promise<Editor> {
  const { wid } = state;
  const begin = (spec: Spec, docs?: ContractFile[]) => newEditor(wid, opening.mode, spec, docs);
  if (opening.mode === 'new') return begin(blankSpec(ctx.lang, workspace()?.settings.delivery_defaults));
  if ('template' in opening) {
    const { id, name, revision, spec } = opening.template;
    return { ...begin(withoutPeople(spec), await api.files(wid)), template: { id, name, revision } };
  }
  const { contract, mode } = opening;
  const docs = Object.values(contract.documents);
  if (mode === 'edit') {
    const { id, revision } = contract;
    return { ...begin(structuredClone(contract.spec), docs), saved: { id, revision } };
  }
  return begin(withoutPeople((await api.copy(contract.id)) ?? contract.spec), docs);
}
