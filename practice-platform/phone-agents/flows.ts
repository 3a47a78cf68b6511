// Creates a flow that asks for some details, reads them back and saves them.
import type { Field, FlowDocument, Step } from './records.ts';

export interface FlowTexts {
  name: string;
  language: string;
  purpose: string;
  greeting: string;
  /** Key, label, kind and options, such as "name:Your name" or "day:Day:choice:Friday|Sunday". */
  fields: string[];
  /** What the agent has to find out in the first step. */
  instructions: string;
  topics?: [title: string, answer: string][];
  knowledge?: string;
  action?: 'save_lead' | 'request_callback';
  success: string;
}

const phrases = {
  en: {
    goodbye: 'Thanks for calling. Have a good day!',
    fallback: 'Sorry, I didn’t quite get that.',
    confirmation: 'Is that right?',
    session: {
      silence_prompt: 'Are you still there?',
      silence_goodbye: 'I can’t hear you, so I’ll hang up now. Please call again any time.',
      time_warning: 'We have one minute left.',
      tech_goodbye: 'Something went wrong on our side. Please call again in a few minutes.',
    },
    titles: ['Welcome', 'Confirm the details', 'Save the request', 'Goodbye'],
    read: 'Read the details back, one by one.',
    exits: ['All details are known', 'Caller says goodbye', 'Caller confirms', 'Saved'],
  },
  he: {
    goodbye: 'תודה שהתקשרת. יום נעים!',
    fallback: 'סליחה, לא הבנתי.',
    confirmation: 'זה נכון?',
    session: {
      silence_prompt: 'עדיין על הקו?',
      silence_goodbye: 'לא שומעים אותך, אז אסיים כאן. אפשר להתקשר שוב בכל עת.',
      time_warning: 'נשארה לנו עוד דקה.',
      tech_goodbye: 'הייתה אצלנו תקלה. אפשר להתקשר שוב בעוד כמה דקות.',
    },
    titles: ['פתיחה', 'אישור הפרטים', 'שמירת הפנייה', 'סיום'],
    read: 'להקריא את הפרטים אחד אחד.',
    exits: ['כל הפרטים ידועים', 'הפונה אומר להתראות', 'הפרטים אושרו', 'נשמר'],
  },
};

const phrasesIn = (language: string) => (language === 'he' ? phrases.he : phrases.en);

export const step = (
  id: string,
  kind: Step['kind'],
  title: string,
  at: [column: number, row: number],
  more: Partial<Step>,
): Step => ({
  ...{ id, title, kind, instructions: '', required: [], action: '', success_speech: '', exits: [] },
  ...{ x: 50 + at[0] * 320, y: 50 + at[1] * 190 },
  ...more,
});

export function field(written: string): Field {
  const [key = '', label = '', kind = 'text', choices] = written.split(':');
  return { key, label, kind: kind as Field['kind'], choices: choices?.split('|') ?? [] };
}

export function flow(texts: FlowTexts): FlowDocument {
  const { name, language, purpose, greeting, action = 'save_lead' } = texts;
  const { goodbye, fallback, confirmation, session, titles, read, exits } = phrasesIn(language);
  const fields = texts.fields.map(field);
  const required = fields.map(({ key }) => key);
  const [known = '', farewell = '', right = '', saved = ''] = exits;
  return {
    ...{ name, purpose, language, greeting, goodbye, fallback, confirmation_question: confirmation },
    session_phrases: { ...session },
    knowledge: texts.knowledge ?? '',
    start: 'welcome',
    nodes: [
      step('welcome', 'conversation', titles[0]!, [1, 0], {
        ...{ instructions: texts.instructions, required },
        exits: [
          { target: 'confirm', when: known },
          { target: 'end', when: farewell, requires_details: false },
        ],
      }),
      step('confirm', 'confirm', titles[1]!, [0, 1], {
        ...{ instructions: read, required },
        exits: [{ target: 'save', when: right }],
      }),
      step('save', 'action', titles[2]!, [0, 2], {
        ...{ required, action, success_speech: texts.success },
        exits: [{ target: 'end', when: saved }],
      }),
      step('end', 'end', titles[3]!, [1, 3], {}),
    ],
    fields,
    topics: (texts.topics ?? []).map(([title, answer], at) => ({ id: `topic_${at + 1}`, title, answer })),
    voice: { provider: 'default', voice_id: '', speed: 1, style: 'natural', pronunciation: '' },
    rules: {
      ...{ allowed: '', forbidden: '', escalation: '' },
      ...{ actions: ['save_lead', 'request_callback'], max_call_seconds: 0 },
    },
    qualification: { guidance: '', criteria: [] },
  };
}
