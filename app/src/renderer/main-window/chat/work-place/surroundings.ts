// What the platform knows about the open conversation's work, read only while the pane about this work is visible.
import { newest } from '../../../../shared/late-answers.ts';
import type { ConnectionInstance } from '../../../../shared/records/connection.ts';
import type { Artifact } from '../../../../shared/records/media.ts';
import type { RunSummary } from '../../../../shared/run-events.ts';
import { listeners } from '../../../shared/listeners.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { sidePane } from '../../ground/layout/index.ts';
import { stateOfVisit, onPlace, place } from '../../ground/place/index.ts';
import { distinctArtifacts } from '../made/index.ts';

/** A missing part hasn't been read yet. */
interface Surroundings {
  connections?: ConnectionInstance[];
  made?: Artifact[];
  /** The open agent's live runs in other conversations. */
  runs?: RunSummary[];
}

const lookAgainMs = 8000;

const arrived = listeners();
const begin = newest();
let next: ReturnType<typeof setTimeout> | undefined;

export const surroundings = stateOfVisit('conversation', (): Surroundings => ({}));
export const onSurroundings = arrived.add;

export function startSurroundings() {
  sidePane.onChange(look);
  onPlace('entered', look);
  onPlace('named', look);
}

async function look() {
  const ours = qv2OfOpenBusiness();
  clearTimeout(next);
  const isWanted = begin();
  const { agentId, conversationId } = place;
  if (!agentId || !sidePane.shows('work')) return;

  function take(part: Surroundings) {
    if (!isWanted()) return;
    Object.assign(surroundings(), part);
    arrived.tell();
  }
  // a part that can't be read is left out of the pane
  await Promise.allSettled([
    ours.listInstances().then(({ instances = [] }) => take({ connections: instances })),
    ours.runningWork([agentId]).then(({ runs }) => {
      take({ runs: runs.filter((run) => !conversationId || run.conversation_id !== conversationId) });
    }),
    conversationId &&
      ours
        .listArtifacts(agentId, conversationId)
        .then(({ artifacts }) => take({ made: distinctArtifacts(artifacts) })),
  ]);
  if (isWanted()) next = setTimeout(look, lookAgainMs);
}
