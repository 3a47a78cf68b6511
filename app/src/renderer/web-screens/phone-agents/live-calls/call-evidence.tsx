import { useLayoutEffect, useRef, useState } from 'react';
import { Segments } from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import { CollectedDetails } from './collected-details.tsx';
import { Conversation } from './conversation.tsx';
import { Decisions } from './decisions.tsx';
import type { LiveCallDetail } from './records.ts';

/** Within this distance from its end, the conversation scrolls along with new messages. */
const NEAR_END_PX = 80;

type View = 'conversation' | 'decisions' | 'collected';

/** What is known of a call so far, in three views. */
export function CallEvidence({ detail }: { detail: LiveCallDetail }) {
  const { say } = useI18n();
  const [view, setView] = useState<View>('conversation');
  const box = useRef<HTMLDivElement>(null);
  const isAtEnd = useRef(true);
  const readTo = useRef(0);

  // the other views begin at their top, and the conversation where the owner left it
  useLayoutEffect(() => {
    box.current?.scrollTo(0, view === 'conversation' ? readTo.current : 0);
  }, [view]);
  useLayoutEffect(() => {
    const scroller = box.current;
    if (view === 'conversation' && isAtEnd.current) scroller?.scrollTo(0, scroller.scrollHeight);
  }, [detail.version, view]);
  function notice() {
    if (view !== 'conversation') return;
    const { scrollHeight, scrollTop, clientHeight } = box.current!;
    readTo.current = scrollTop;
    isAtEnd.current = scrollHeight - scrollTop - clientHeight < NEAR_END_PX;
  }

  const views: Record<View, string> = {
    conversation: say('Conversation'),
    decisions: say('Decisions & actions'),
    collected: say('Collected data'),
  };
  const { document, state, turns, transport } = detail;
  return (
    <section className="lc-evidence">
      <Segments label={say('Call details')} names={views} value={view} onChange={setView} />
      <div ref={box} className="lc-box" tabIndex={0} role="region" aria-label={views[view]} onScroll={notice}>
        {view === 'conversation' && <Conversation greeting={document.greeting} turns={turns} />}
        {view === 'decisions' && <Decisions document={document} turns={turns} transport={transport} />}
        {view === 'collected' &&
          (Object.keys(state.facts).length ? (
            <CollectedDetails fields={document.fields} state={state} />
          ) : (
            <p className="muted">{say('No validated details collected yet.')}</p>
          ))}
      </div>
    </section>
  );
}
