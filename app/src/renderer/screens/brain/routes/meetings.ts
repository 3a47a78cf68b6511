// The bots that join the owner's online meetings. Of the requests here, only `sendBot` names the owner's brain.
import { route } from '../../../../shared/platform-path.ts';
import { asList, asNumber, asRecord, asText, listIn } from '../../host/index.ts';
import type { BrainCalls } from './calls.ts';

export interface Meeting {
  id: string;
  title: string;
  status: string;
  created_date: string;
  has_transcript: boolean;
  summary: MeetingSummary | undefined;
  is_summarizing: boolean;
}

export interface MeetingSummary {
  text: string;
  action_items: string[];
  decisions: string[];
  participants: string[];
  total_words: number;
}

export function meetingRoutes({ api, plain, scope }: BrainCalls) {
  return {
    async sendBot(meetingUrl: string) {
      await api('POST', '/api/meetings/join', { meetingUrl, appId: await scope() });
    },
    listMeetings: async (): Promise<Meeting[]> =>
      listIn(await plain('GET', '/api/meetings/log'), 'meetings').map(readMeeting),
    summarize: (bot: string) => plain('POST', route`/api/meetings/${bot}/summarize`),
    deleteMeeting: (bot: string) => plain('DELETE', route`/api/meetings/${bot}`),
    async readTranscript(bot: string) {
      const answer = asRecord(await plain('GET', route`/api/meetings/${bot}/transcript`));
      return { summary: readSummary(answer.ai_summary), lines: transcriptLines(answer.transcript) };
    },
  };
}

function readMeeting(entry: unknown): Meeting {
  const one = asRecord(entry);
  const about = asRecord(asRecord(asRecord(one.recall_data).meeting_metadata).data);
  return {
    id: asText(one.bot_id),
    title: asText(about.title) || asText(one.meeting_url) || asText(one.bot_id),
    status: asText(one.status),
    created_date: asText(one.created_date),
    has_transcript: !!one.has_transcript,
    summary: readSummary(one.ai_summary),
    is_summarizing: !!one.is_summarizing,
  };
}

function readSummary(value: unknown): MeetingSummary | undefined {
  if (!value) return undefined;
  const one = asRecord(value);
  return {
    text: asText(one.summary),
    action_items: asList(one.action_items).map(itemText),
    decisions: asList(one.decisions).map(itemText),
    participants: asList(one.participants).map(itemText),
    total_words: asNumber(one.total_words),
  };
}

function itemText(item: unknown): string {
  const { text, item: named } = asRecord(item);
  return asText(item) || asText(text) || asText(named) || JSON.stringify(item);
}

/** One line for each time somebody speaks. The platform sends a list of speakers with their words, or one text. */
export function transcriptLines(transcript: unknown): string[] {
  const lines = Array.isArray(transcript) ? transcript.map(partLine) : asText(transcript).split('\n');
  return lines.map((line) => line.trim()).filter(Boolean);
}

function partLine(part: unknown): string {
  const { name, words } = asRecord(part);
  const said = Array.isArray(words)
    ? words.map((word) => asText(word) || asText(asRecord(word).text)).join(' ')
    : asText(words);
  return said && `${asText(name)}: ${said}`;
}
