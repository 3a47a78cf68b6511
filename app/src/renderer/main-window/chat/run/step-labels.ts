// The text of a run's step, the same in every view that shows steps.
import type { ShownKind } from '../../../../shared/action-kinds.ts';
import { cut } from '../../../../shared/cut.ts';
import type { RunEvent, RunEventDetails } from '../../../../shared/run-events.ts';
import { isWordKey, t, tf, type WordKey } from '../../../words/lookup.ts';
import { programName } from '../../../words/program-names.ts';

const longestSubject = 120;
const longestStep = 240;

/** The fixed beginnings of the platform's sentences about steps. */
const sentenceHead =
  /^(הסוכן מפעיל עכשיו|הפעולה הסתיימה|הפעולה עדיין לא הושלמה|The agent is now running|The action (finished|completed))\s*:\s*/i;

/** Kinds of action whose steps the platform describes. */
type ToldByPlatform =
  | ('notify' | 'clipboard_read' | 'clipboard_write' | 'video_probe' | 'video_render')
  | ('control_session' | 'control_end');

/** The key of a step's text. The type makes sure that each kind that the platform doesn't describe has a text. */
const stepKey = (kind: Exclude<ShownKind, ToldByPlatform>): WordKey => `step_${kind}`;

/** The text for a step that the app took on this computer, in the owner's language. Empty for other steps. */
function localStepLabel(meta: RunEventDetails | undefined): string {
  const key: string = stepKey(meta?.local_step?.kind as Parameters<typeof stepKey>[0]);
  if (!isWordKey(key)) return '';
  const subject = String(meta?.local_step?.subject ?? '');
  if (t(key).includes('{program}')) return tf(key, { program: programName(subject) || t('perm_an_agent') });
  return subject ? `${t(key)} · ${cut(subject, longestSubject)}` : t(key);
}

/** The text of any step: the app's own, or the platform's sentence without its fixed beginning and full stop. */
export function quietStepLabel(
  meta: RunEventDetails | undefined,
  { message, title }: Pick<RunEvent, 'message' | 'title'>,
): string {
  const sentence = String(message || title || '').trim();
  return localStepLabel(meta) || sentence.replace(sentenceHead, '').replace(/[.。]$/, '');
}

/** The text of a step, short enough for its row. */
export const stepWords = (event: RunEvent) => cut(quietStepLabel(event.metadata, event), longestStep);
