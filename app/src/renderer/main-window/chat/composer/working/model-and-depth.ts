// The open agent's model and thinking depth, which the platform stores for each agent.
import type { BusinessCalls } from '../../../../../shared/channels.ts';
import { newest } from '../../../../../shared/late-answers.ts';
import type { Depth, ModelChoice } from '../../../../../shared/records/agent.ts';
import { listeners } from '../../../../shared/listeners.ts';
import { qv2OfOpenBusiness } from '../../../ground/businesses/index.ts';
import { friendlyError } from '../../../../words/failure-sentences.ts';
import { lookupLanguage, t, type WordKey } from '../../../../words/lookup.ts';
import { stateOfVisit, onPlace, place, stillHere } from '../../../ground/place/index.ts';
import { sayAside } from '../../run/index.ts';
import { addToSend } from '../send-text.ts';

export const DEPTHS = ['fast', 'normal', 'deep'] as const;

const changed = listeners();
/** What is known of the agent's model. Choices are sent one after another (`last`), so that the last one wins. */
const known = stateOfVisit('agent', () => ({
  choice: {} as ModelChoice,
  wasAsked: false,
  begin: newest(),
  last: Promise.resolve() as Promise<unknown>,
}));

export const onModelChanged = changed.add;

export function startModelAndDepth() {
  onPlace('entered', () => {
    if (known().wasAsked) return;
    changed.tell();
    void refreshModel();
  });
  // the message waits until the owner's last choice of model or depth is stored, so that it is answered with this
  // choice
  addToSend(async ({ agentId }) => {
    if (agentId === place.agentId) await known().last;
    return {};
  });
}

export const offeredModels = () => known().choice.models ?? [];
export const shownDepth = (): Depth => DEPTHS.find((one) => one === known().choice.depth) ?? 'normal';

/** The model that the owner has chosen; undefined while the platform's default applies. */
export function ownModel() {
  const { current } = known().choice;
  return current?.source === 'owner_choice' ? current : undefined;
}

/** Reads the agent's model and depth. If reading fails, the known values stay. */
export async function refreshModel() {
  const ours = qv2OfOpenBusiness();
  const { agentId } = place;
  if (!agentId) return;
  const own = known();
  own.wasAsked = true;
  const isWanted = own.begin();
  ours.composerSkills(agentId, lookupLanguage()).catch(() => {}); // loads the skills in advance, for the first "/"
  const choice = await ours.composerModel(agentId).catch(() => undefined);
  if (!choice || !isWanted()) return;
  own.choice = choice;
  changed.tell();
}

export const chooseModel = (model: string) =>
  choose('composer_model_set', async (ours, agentId) => ({
    current: (await ours.composerSetModel(agentId, model)).current,
  }));

export const chooseDepth = (depth: Depth) =>
  choose('composer_depth_set', async (ours, agentId) => ({
    depth: (await ours.composerSetDepth(agentId, depth)).depth ?? depth,
  }));

async function choose(
  doneWords: WordKey,
  change: (ours: BusinessCalls, agentId: string) => Promise<ModelChoice>,
) {
  const [ours, { agentId }, own] = [qv2OfOpenBusiness(), place, known()];
  const here = stillHere('agent');
  const answered = own.last.then(() => change(ours, agentId));
  own.last = answered.catch(() => {});
  try {
    const chosen = await answered;
    own.choice = { ...own.choice, ...chosen };
    own.begin(); // a slow read doesn't undo the choice
    changed.tell();
    if (here()) sayAside(() => t(doneWords));
  } catch (failure) {
    if (here()) sayAside(() => friendlyError(failure));
  }
}
