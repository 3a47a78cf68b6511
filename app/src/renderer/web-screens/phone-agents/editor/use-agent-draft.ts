import { route } from '../../../../shared/platform-path.ts';
import { useEffect, useInsertionEffect, useMemo, useRef, useState } from 'react';
import { openCopy } from '../../../controls/working-copy.ts';
import { useScreen } from '../../runtime/index.ts';
import type { SetFlow } from '../panel-props.ts';
import type { VoiceAgentProfile } from '../records.ts';
import { openWithParts, partsOf, storedParts, type AgentParts } from './agent-parts.ts';
import { editFlow, followList, isEdited, openAgent, redo, takeAnswer, undo } from './agent-draft.ts';

const TYPED = 'textarea, input:not([type=checkbox], [type=range])';

/** The open agent, with undo. Unsaved changes are stored on this computer. Change the flow only through `setDoc`. */
export function useAgentDraft(initial: VoiceAgentProfile) {
  const { copyOf } = useScreen();
  const [copy] = useState(() =>
    openCopy(
      copyOf('agent', initial.id, route`/api/voice-flows/profiles/${initial.id}/revisions`),
      storedParts(initial),
      (returned) => setNow(({ profile }) => openWithParts(profile, returned)),
    ),
  );
  const [now, setNow] = useState(() =>
    copy.cameBack ? openWithParts(initial, copy.value()) : openAgent(initial),
  );
  useInsertionEffect(() => copy.leave, [copy]);
  useEffect(() => {
    copy.mergeRecord(storedParts(now.profile));
    copy.change(partsOf(now));
  }, [copy, now]);
  // letters typed in one field are one undo step: else a sentence would use up the whole history
  const typedIn = useRef<Element>(undefined);
  const actions = useMemo(() => {
    const endTyping = () => void (typedIn.current = undefined);
    const setDoc: SetFlow = (next) => {
      const field = document.activeElement?.matches(TYPED) ? document.activeElement : undefined;
      const continues = !!field && field === typedIn.current;
      typedIn.current = field;
      setNow((was) => editFlow(was, next, continues));
    };
    const go = (step: typeof undo) => () => {
      endTyping();
      setNow(step);
    };
    return {
      ...{ setDoc, endTyping, undo: go(undo), redo: go(redo) },
      setEnabled: (enabled: boolean) => setNow((was) => ({ ...was, enabled })),
      /** Drops the owner's changes. */
      discard(listed: VoiceAgentProfile) {
        copy.end();
        setNow((was) => takeAnswer(was, listed));
      },
      /** Shows the agent after the owner has decided which changes stay: their own or somebody else's. */
      settle(stored: VoiceAgentProfile, parts: AgentParts) {
        const next = openWithParts(stored, parts);
        setNow(next);
        return next;
      },
      takeAnswer: (answer: VoiceAgentProfile) => setNow((was) => takeAnswer(was, answer)),
      followList: (listed: VoiceAgentProfile) => setNow((was) => followList(was, listed)),
    };
  }, [copy]);
  const { profile, flow, enabled } = now;
  return {
    ...actions,
    copy,
    ...{ now, profile, enabled, doc: flow.present, dirty: isEdited(now) },
    canUndo: flow.past.length > 0,
    canRedo: flow.future.length > 0,
  };
}
