// Labels for a call, for its phone line, and for what the tools have returned that the agent used in the call.
import type { Speech } from '../../runtime/index.ts';

type Say = Speech['say'];

/** Words for the status of a call, then for the states of its phone line. */
export const callLabels = (say: Say): Record<string, string> => ({
  created: say('Preparing'),
  dialing: say('Dialing'),
  ringing: say('Ringing'),
  in_progress: say('In a call'),
  completed: say('Call ended'),
  no_answer: say('No answer'),
  busy: say('Busy'),
  failed: say('Call failed'),
  canceled: say('Canceled'),
  machine: say('Voicemail'),
  input_received: say('Speech received'),
  processing: say('Processing request'),
  speaking: say('Audio sent to line'),
  listening: say('Waiting for caller'),
  interrupted: say('Interrupted'),
  ended: say('Audio session closed'),
});

export function activeCallsLabel(count: number, say: Say): string {
  if (!count) return say('No active calls in view');
  return count === 1 ? say('1 active call in view') : say('{0} active calls in view', [count]);
}

/** Hebrew words for the usual keys and codes that tools return. In other languages these are shown as they are. */
const toolFieldLabels: Record<string, string> = {
  status: 'מצב',
  source: 'מקור',
  visibility: 'גישה',
  records: 'רשומות',
  receipt: 'תוצאה',
  receipt_id: 'אסמכתה',
  action_id: 'מזהה פעולה',
  simulated: 'בדיקה בלבד',
  kind: 'סוג הבקשה',
  action: 'פעולה',
  arguments: 'הפרטים שנשלחו',
  reference: 'מספר בקשה',
  resource: 'משאב',
  amount_minor: 'סכום ביחידות הקטנות של המטבע',
  currency: 'מטבע',
  reason: 'סיבה',
  identifier: 'פרט מזהה',
  source_id: 'מזהה מקור',
  query: 'חיפוש',
};

const toolStatusLabels: Record<string, string> = {
  completed: 'הושלם',
  pending: 'בהמתנה לתוצאה',
  unknown: 'טרם התקבל אישור',
  declined: 'נדחה',
  verified: 'הזהות אומתה',
  verification_required: 'נדרש אימות זהות',
  confirmation_required: 'נדרש אישור',
  read: 'המידע התקבל',
  unavailable: 'לא זמין',
  challenge_requested: 'נשלחה בקשה לקוד אימות',
  verification_failed: 'האימות לא הושלם',
  cancelled: 'בוטל',
};

export const toolFieldLabel = (key: string, lang: string) =>
  (lang === 'he' && Object.hasOwn(toolFieldLabels, key) && toolFieldLabels[key]) || key;

export const toolStatusLabel = (status: string, lang: string) =>
  (lang === 'he' && Object.hasOwn(toolStatusLabels, status) && toolStatusLabels[status]) || status;
