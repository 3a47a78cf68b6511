// The replies that are being streamed into the open conversation.
import { t } from '../../../words/lookup.ts';
import { stateOfVisit, onPlace } from '../../ground/place/index.ts';
import { transcript } from '../transcript/index.ts';
import { sayProgress } from './activity-line.ts';
import { makeReplyStream } from './reply-stream.ts';
import { onRunEvent } from './run-event-table.ts';
import { closeStepsBlock } from './work-steps.ts';

export const liveReplies = stateOfVisit('conversation', () => makeReplyStream({ startReply }));

function startReply() {
  closeStepsBlock();
  return transcript().startReply();
}

export function startLiveReplies() {
  onRunEvent('assistant_stream_delta', (event) => {
    liveReplies().addPiece(event);
    sayProgress(writing);
  });
  onRunEvent('assistant_stream_start', () => liveReplies().finish());
  onRunEvent('assistant_stream_end', () => liveReplies().finish());
  // finish now, as a reply that is painted only in the next frame would go into the next conversation
  onPlace('left', () => liveReplies().finish());
}

const writing = () => t('run_writing');
