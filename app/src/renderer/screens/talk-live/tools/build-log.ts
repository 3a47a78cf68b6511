// The progress of a build, read from its events.
import { inOneLine } from '../../../../shared/short-text.ts';
import { asList, asNumber, asRecord, asText } from '../../host/index.ts';
import { t } from '../words.ts';

export interface BuildLogLine {
  kind: 'phase' | 'chat' | 'file' | 'done';
  text: string;
}

export interface BuildProgress {
  /** What the builder is doing now. */
  phase: string;
  /** Paths of written files, without duplicates. */
  files: string[];
  log: BuildLogLine[];
  /** All that the builder has written in the chat. `shortSummary` shortens it. */
  summary: string;
  fileCount: number;
}

const MOST_LINES = 80;

export const newProgress = (phase = '', line = ''): BuildProgress => ({
  phase,
  files: [],
  log: line ? [{ kind: 'phase', text: line }] : [],
  summary: '',
  fileCount: 0,
});

/** Adds an event to the build. If the event says that the build has failed, returns the reason, which may be empty. */
export function takeEvent(build: BuildProgress, data: unknown): { failure: string } | undefined {
  const event = asRecord(data);
  const text = asText(event.text);
  const path = asText(event.file) || asText(event.path);
  const add = (kind: BuildLogLine['kind'], line: string) => {
    build.log.push({ kind, text: line });
    if (build.log.length > MOST_LINES) build.log.shift();
  };

  if (event.type === 'error') return { failure: asText(event.message) };
  if (event.type === 'phase' && text) {
    add('phase', text.slice(0, 100));
    build.phase = text.slice(0, 80);
  } else if (event.type === 'chat' && text) {
    build.summary += text;
    const last = build.log.at(-1);
    if (last?.kind === 'chat') last.text += text;
    else add('chat', text);
  } else if (event.type === 'tool_action' && path) {
    if (!build.files.includes(path)) build.files.push(path);
    add('file', [asText(event.action), path].filter(Boolean).join(' · '));
  } else if (event.type === 'done') {
    build.fileCount = asNumber(event.file_count) || asList(event.files).length || build.fileCount;
    add('done', t('build_done_log', { n: build.fileCount }));
  }
  return undefined;
}

export const shortSummary = ({ summary }: BuildProgress) => inOneLine(summary).slice(0, 500);
