// Chooses a task's icon by the kind that the platform names, or by the task's text.
import { anyWordOf } from '../page/text.ts';

const ICONS: Record<string, string> = {
  image: 'image',
  video: 'play',
  audio: 'audio',
  text: 'pen',
  search: 'search',
  mail: 'mail',
  chat: 'chat',
  call: 'call',
  calendar: 'cal',
  chart: 'chart',
  site: 'globe',
  doc: 'doc',
  social: 'mega',
  money: 'money',
  people: 'people',
  list: 'list',
  idea: 'spark',
};

/** Words that tell a task's kind; the first match counts. See `anyWordOf`; "_" stands for a space. */
const GUESSES: [kind: string, words: string][] = [
  ['video', 'סרט וידאו רילס video reel clip'],
  ['image', 'תמונ באנר עיצוב גרפיק לוגו image banner design photo logo picture'],
  ['mail', 'מייל ניוזלטר email e-mail newsletter'],
  ['call', 'שיחת טלפון להתקשר phone ^call'],
  ['chat', 'וואטסאפ ווטסאפ הודע whatsapp message ^sms'],
  ['calendar', 'פגיש יומן לתזמן meeting calendar schedule'],
  ['money', 'חשבונית תשלום גבייה גביה הצעת_מחיר invoice payment billing quote'],
  ['chart', 'דוח נתונים ניתוח סטטיסט מדדים report analy metric ^kpi numbers'],
  ['site', 'דף_נחיתה אתר אפליקצ landing website web_page =app'],
  ['social', 'פוסט סושיאל קמפיין מודע רשתות ^post social campaign =ad =ads'],
  ['people', 'ליד לקוח ^lead customer client contact'],
  ['doc', 'מסמך חוזה הסכם document contract ^pdf proposal'],
  ['search', 'חיפוש לחפש מחקר מתחר search research competitor'],
  ['list', 'תוכנית תכנית רשימ ^plan checklist =list'],
  ['text', 'לכתוב כתיב קופי טקסט מאמר תסריט ניסוח write ^copy ^text article script blog'],
];

const patterns = GUESSES.map(
  ([kind, words]) => [kind, anyWordOf(words.split(' ').map((word) => word.replaceAll('_', ' ')))] as const,
);

/** Matches a request to write something: the result is a text, whatever its subject. */
const writes = /^\s*(כתב|תכתב|לכתוב|נסח|תנסח|לנסח|write|draft)/i;
const WRITTEN = ['mail', 'chat', 'social', 'doc', 'list', 'text'];

function guessed(text: string): string | undefined {
  const isWriting = writes.test(text);
  const found = patterns.find(
    ([kind, pattern]) => (!isWriting || WRITTEN.includes(kind)) && pattern.test(text),
  );
  return found?.[0] ?? (isWriting ? 'text' : undefined);
}

export function taskIcon({
  icon = '',
  label = '',
  prompt = '',
}: {
  icon?: string;
  label?: string;
  prompt?: string;
}) {
  if (Object.hasOwn(ICONS, icon)) return ICONS[icon]!;
  return ICONS[guessed(label) ?? guessed(`${label} ${prompt}`) ?? 'idea']!;
}
