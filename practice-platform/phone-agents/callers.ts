// Scripted callers: they answer the agent's questions, and each behaves in its own way.
import { SAMPLE_CODE } from './capability-store.ts';
import { stepAt } from './flow-engine.ts';
import type { Field, Run } from './records.ts';

export interface Caller {
  name: string;
  phone: string;
  email: string;
  /** Subject of the call. */
  wish: string;
  /** A number that decides which choices, numbers and days the caller gives. */
  like: number;
  /** How many times the caller speaks before hanging up. */
  patience?: number;
  /** What the caller asks at the second turn, or at the first with `onlyAsks`. */
  question?: string;
  /** Hangs up after the question. */
  onlyAsks?: boolean;
  /** A failure of the AI model, which is simulated in the second turn. */
  rejection?: string;
}

const DAYS = {
  en: ['Friday', 'Sunday morning', 'next Tuesday', 'tomorrow afternoon'],
  he: ['יום שישי', 'ראשון בבוקר', 'שלישי הבא', 'מחר אחר הצהריים'],
};

/** The caller's next words. Undefined if the conversation has ended, or if the caller hangs up now. */
export function nextWords(caller: Caller, run: Run): { message: string; rejection?: string } | undefined {
  const turn = run.events.length;
  if (run.state.status !== 'active' || turn >= (caller.patience ?? 30)) return undefined;
  const isHebrew = run.document.language === 'he';
  const { question, onlyAsks, wish } = caller;
  if (Object(run.events.at(-1)?.result.service).status === 'challenge_requested')
    return { message: SAMPLE_CODE };
  if (question && turn === (onlyAsks ? 0 : 1)) return { message: question };
  if (turn === 0) return { message: wish };
  const farewell = { message: isHebrew ? 'זה הכול, להתראות.' : 'That’s all, goodbye.' };
  if (onlyAsks) return farewell;
  const { step, asked } = stepAt(run.document, run.state);
  const rejection = turn === 1 ? caller.rejection : undefined;
  if (asked) return { message: answerTo(asked, caller, isHebrew), rejection };
  if (step?.kind === 'confirm') return { message: isHebrew ? 'כן, נכון.' : 'Yes, that’s right.', rejection };
  return farewell;
}

function answerTo({ key, kind, choices, label }: Field, caller: Caller, isHebrew: boolean): string {
  const pick = <Value>(values: Value[]) => values[caller.like % values.length]!;
  switch (kind) {
    case 'phone':
      return isHebrew ? `המספר הוא ${caller.phone}` : `It’s ${caller.phone}`;
    case 'email':
      return caller.email;
    case 'choice':
      return pick(choices);
    case 'number':
      return String(2 + (caller.like % 11) * 3);
  }
  if (/name|שם/i.test(`${key} ${label}`))
    return isHebrew ? `שמי ${caller.name}` : `My name is ${caller.name}`;
  if (/day|date|time|when|יום|מועד|תאריך/i.test(`${key} ${label}`)) return pick(isHebrew ? DAYS.he : DAYS.en);
  return caller.wish;
}

const people = {
  en: ['Grace Murphy', 'Omar Haddad', 'Lena Fischer', 'Tom Becker', 'Aisha Khan', 'Hugo Silva'],
  he: ['נועה כהן', 'יואב לוי', 'תמר פרץ', 'איתי מזרחי', 'יעל ביטון', 'עומר שחר'],
};

/** Makes up a caller who can answer any phone agent's questions. Each value of `like` gives another caller. */
export function someCaller(language: string, like: number, phone: string): Caller {
  const isHebrew = language === 'he';
  const names = isHebrew ? people.he : people.en;
  return {
    name: names[like % names.length]!,
    phone,
    email: `caller${like}@customers.example`,
    wish: isHebrew ? 'שלום, אשמח להזמין משהו לסוף השבוע' : 'Hi, I’d like to order something for the weekend',
    like,
    question: like % 4 === 3 ? (isHebrew ? 'מה מצב ההזמנה שלי?' : 'What’s my order status?') : undefined,
  };
}
