/** The folder and files that a conversation works with, what it changed there, and its private copy of the folder. */
import { policyChanged } from '../foundation/event-hub.ts';
import { asList, textOrJson } from '../foundation/outside-values.ts';
import { bringBack } from '../owner-files/bring-back.ts';
import { changes, difference } from '../owner-files/conversation-changes.ts';
import { withProgramsOf } from '../owner-files/files-in-use.ts';
import { takeBackUndo, undo } from '../owner-files/undo-change.ts';
import { refuse, type Whose } from '../owner-files/place-record.ts';
import { closeCopy, copyState, openCopy } from '../owner-files/private-copy.ts';
import { adopt, choose, chooseFiles, leave, view, whileChosen } from '../owner-files/work-places.ts';
import { loadConfig } from '../settings/settings-record.ts';
import type { WorkAnswer } from '../shared/records/work.ts';
import { shell } from '../shell/index.ts';
import { answer } from './registry.ts';

export function registerWorkPlaceChannels() {
  answer('work:view', workCall(view));
  answer('work:choose', workCall(chooseFolder));
  answer('work:files', workCall(pickFiles));
  answer(
    'work:renamed',
    workCall((whose, from) => viewAfter(whose, adopt(whose, textOrJson(from)))),
  );
  answer(
    'work:leave',
    workCall((whose, file) => viewAfter(whose, leave(whose, textOrJson(file)))),
  );

  answer('work:changes', workCall(changes));
  answer(
    'work:difference',
    workCall((whose, file) => difference(whose, textOrJson(file))),
  );
  answer(
    'work:undo',
    workCall(async (whose, file, opts) =>
      withProgramsOf(await undo(whose, textOrJson(file), { force: Boolean(opts?.force) })),
    ),
  );
  answer(
    'work:undo-back',
    workCall(async (whose, undoId, opts) =>
      withProgramsOf(await takeBackUndo(whose, textOrJson(undoId), { force: Boolean(opts?.force) })),
    ),
  );

  answer(
    'work:copy-open',
    workCall((whose) => viewAfter(whose, openCopy(whose))),
  );
  answer('work:copy-state', workCall(copyState));
  answer(
    'work:copy-bring',
    workCall((whose, take) => bringBack(whose, { take: asList(take).map(textOrJson) })),
  );
  answer(
    'work:copy-close',
    workCall(async (whose, opts) => {
      const closed = await closeCopy(whose, { discard: Boolean(opts?.discard) });
      policyChanged.tell();
      return closed;
    }),
  );
}

/** Sets a conversation's folder. A page can only name a recently chosen folder; without a name the owner is asked. */
async function chooseFolder(whose: Whose, named?: string) {
  if (named && !view(whose).recent.some(({ folder }) => folder === named)) refuse('unknown_folder');
  const folder = named || (await whileChosen(whose, shell.desktop.dialogs.folder()));
  return folder ? viewAfter(whose, choose(whose, folder)) : view(whose);
}

async function pickFiles(whose: Whose) {
  const files = await whileChosen(whose, shell.desktop.dialogs.files());
  return files.length ? viewAfter(whose, chooseFiles(whose, files)) : view(whose);
}

async function viewAfter(whose: Whose, change: Promise<unknown>) {
  await change;
  policyChanged.tell();
  return view(whose);
}

/** Returns a function that calls `run` for a page, always as the signed-in owner. It returns a failure as `error`. */
function workCall<Values extends unknown[], Answer>(
  run: (whose: Whose, ...values: Values) => Answer | Promise<Answer>,
) {
  return async (agent: string, conversation: string, ...values: Values): Promise<WorkAnswer<Answer>> => {
    try {
      const owner = textOrJson(loadConfig().owner_id);
      return await run(
        { owner, agent: textOrJson(agent), conversation: textOrJson(conversation) },
        ...values,
      );
    } catch (failure) {
      return { error: (failure as Error).message };
    }
  };
}
