/** The permission policy: reads and changes what agents may do on this computer. */
import {
  addFolder,
  addRule,
  removeFolder,
  removeRule,
  setConfine,
  setFolderAccess,
  setMode,
} from '../permissions/policy-changes.ts';
import { beginAnew, policyView } from '../permissions/policy-file.ts';
import { shell } from '../shell/index.ts';
import { answer } from './registry.ts';

export function registerPermissionChannels() {
  answer('permissions:get', () => policyView());
  answer(
    'permissions:set-mode',
    thenView((mode, opts) =>
      setMode(String(mode), { hours: Number(opts?.hours) || 0, agentId: String(opts?.agentId ?? '') }),
    ),
  );
  answer('permissions:folder-access', thenView(setFolderAccess));
  answer('permissions:remove-folder', thenView(removeFolder));
  answer(
    'permissions:add-rule',
    thenView((rule) => addRule(rule ?? {})),
  );
  answer('permissions:remove-rule', thenView(removeRule));
  answer(
    'permissions:set-confine',
    thenView((on) => setConfine(on === true)),
  );
  answer('permissions:begin-anew', thenView(beginAnew));

  // a page can't name the folder; the owner chooses it in a dialog
  answer('permissions:add-folder', async (opts) => {
    const folder = await shell.desktop.dialogs.folder();
    if (!folder) return { ...policyView(), cancelled: true };
    try {
      addFolder(folder, { access: opts?.access, agentId: String(opts?.agentId ?? '') });
      return policyView();
    } catch (failure) {
      return { ...policyView(), error: (failure as Error).message };
    }
  });
}

const thenView =
  <Values extends unknown[]>(change: (...values: Values) => unknown) =>
  (...values: Values) => {
    change(...values);
    return policyView();
  };
