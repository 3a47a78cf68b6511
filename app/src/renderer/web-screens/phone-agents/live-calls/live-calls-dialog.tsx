import { useRef, useState } from 'react';
import { route, type Route } from '../../../../shared/platform-path.ts';
import { useI18n, useLivePoll } from '../../runtime/index.ts';
import { CallDialog } from '../call-dialog.tsx';
import { keepEqual } from '../keep-equal.ts';
import type { LiveCallsProps } from '../panel-props.ts';
import { voiceFlowsRequest } from '../request.ts';
import { CallDetail } from './call-detail.tsx';
import { CallList } from './call-list.tsx';
import { activeCallsLabel } from './labels.ts';
import './live-calls.css';
import { readCallDetail, readLiveCalls } from './records.ts';

/** Shows the phone calls of a business as they happen. They can't be controlled here. */
export default function LiveCallsWorkspace({ business, initialCall, onClose }: LiveCallsProps) {
  const { say } = useI18n();
  const [picked, setPicked] = useState(initialCall);
  const list = useWatched(route`/live-calls?business_id=${business}`, readLiveCalls);
  const calls = list.data?.calls ?? [];
  const chosen = picked || (calls[0]?.call_id ?? '');
  // once a call is shown, it stays open when the list changes
  if (!picked && chosen) setPicked(chosen);
  const detail = useWatched(chosen && route`/live-calls/${chosen}?business_id=${business}`, readCallDetail);

  const isCut = !!(list.error || detail.error);
  return (
    <CallDialog title={say('Live calls')} className="lc-dialog" onClose={onClose}>
      <p className="lc-status">
        <span role="status" className={isCut ? 'lc-cut' : undefined}>
          {isCut
            ? say('Updates interrupted — showing the last snapshot. Reconnecting…')
            : list.data
              ? say('Connected · updates every two seconds')
              : say('Connecting…')}
        </span>
        <span>{activeCallsLabel(calls.filter(({ active }) => active).length, say)}</span>
      </p>
      <div className="lc-columns">
        <CallList answer={list.data} chosen={chosen} onChoose={setPicked} />
        {detail.data ? (
          <CallDetail key={chosen} detail={detail.data} />
        ) : (
          <div className="empty">
            <strong>{chosen ? say('Loading call…') : say('A front-row view')}</strong>
            <p>{say('Select a call to see its flow, dialogue and outcomes.')}</p>
          </div>
        )}
      </div>
    </CallDialog>
  );
}

/** Reads `path` again and again. Parts that haven't changed stay the same objects, so that they aren't redrawn. */
function useWatched<Answer>(path: string, read: (answer: unknown) => Answer) {
  const kept = useRef<Answer>(undefined);
  const poll = useLivePoll<Answer>(path, async (asked, { signal }) => {
    const answer = read(await voiceFlowsRequest(asked as Route, { signal }));
    return (kept.current = keepEqual(kept.current, answer));
  });
  return poll;
}
