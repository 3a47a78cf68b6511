// What the tools that agents use are called.
import { str } from '../page/text.ts';
import { LANG } from './language.ts';
import { inLang } from './words.ts';

type Pair = readonly [english: string, hebrew: string];

/** By the first part of a tool's id. */
const TOOL_PREFIX: Record<string, Pair> = {
  web: ['the web', 'האינטרנט'],
  browser: ['the browser', 'הדפדפן'],
  email: ['email', 'אימייל'],
  gmail: ['Gmail', 'Gmail'],
  whatsapp: ['WhatsApp', 'וואטסאפ'],
  sms: ['SMS', 'SMS'],
  calendar: ['the calendar', 'היומן'],
  memory: ['memory', 'הזיכרון'],
  entity: ['app data', 'נתוני האפליקציה'],
  db: ['app data', 'נתוני האפליקציה'],
  file: ['files', 'קבצים'],
  files: ['files', 'קבצים'],
  image: ['images', 'תמונות'],
  crm: ['the CRM', 'ה-CRM'],
  contracts: ['forms', 'טפסים'],
  social: ['social media', 'רשתות חברתיות'],
  ads: ['ads', 'פרסום'],
  analytics: ['analytics', 'אנליטיקה'],
  computer: ['the computer', 'המחשב'],
  phone: ['a phone call', 'שיחת טלפון'],
  voice: ['a phone call', 'שיחת טלפון'],
  payments: ['payments', 'תשלומים'],
  team: ['the team', 'הצוות'],
  agent: ['agents', 'סוכנים'],
  app: ['the app', 'האפליקציה'],
  apps: ['apps', 'אפליקציות'],
  code: ['running code', 'הרצת קוד'],
  audience: ['mailing lists', 'רשימות תפוצה'],
  sender: ['the sending address', 'כתובת השליחה'],
  connections: ['connections', 'חיבורים'],
  project: ['the shared project', 'הפרויקט המשותף'],
  record: ['the records', 'הרשומות'],
  conversation: ['past conversations', 'שיחות קודמות'],
  zevovozo: ['the account apps', 'המערכות בחשבון'],
  drive: ['Drive', 'דרייב'],
  agents: ['the agent team', 'צוות הסוכנים'],
  teams: ['the agent team', 'צוות הסוכנים'],
  document: ['documents', 'מסמכים'],
  presentation: ['presentations', 'מצגות'],
  spreadsheet: ['spreadsheets', 'גיליונות'],
  video: ['video', 'וידאו'],
  audio: ['audio', 'קול'],
  music: ['music', 'מוזיקה'],
  slideshow: ['slideshows', 'מצגות תמונות'],
  knowledge: ['the knowledge base', 'מאגר הידע'],
  brain: ['the knowledge base', 'מאגר הידע'],
  task: ['tasks', 'משימות'],
  schedule: ['the schedule', 'לוח הזמנים'],
};

/** Tools that say more than their area does. */
const TOOLS: Record<string, Pair> = {
  'web.search': ['searching the web', 'חיפוש באינטרנט'],
  'web.read': ['reading a web page', 'קריאת דף באינטרנט'],
  'email.send': ['sending an email', 'שליחת אימייל'],
  'email.read': ['reading email', 'קריאת אימייל'],
  'calendar.create': ['creating a calendar event', 'יצירת אירוע ביומן'],
  'image.generate': ['creating an image', 'יצירת תמונה'],
  'video.generate': ['creating a video', 'יצירת סרטון'],
  'document.create': ['writing a document', 'כתיבת מסמך'],
  'spreadsheet.create': ['building a spreadsheet', 'בניית גיליון'],
  'presentation.create': ['building a presentation', 'בניית מצגת'],
  'team.list': ['checking who is on the team', 'בדיקה מי בצוות'],
  'agent.activity.list': ['checking what the team is doing', 'בדיקה מה הצוות עושה'],
  'memory.search': ['searching memory', 'חיפוש בזיכרון'],
};

const RAW_TOOL_ID = /^\w+(\.\w+)+$/;
const HEBREW = /[\u0590-\u05ff]/;
const HEBREW_OR_ARABIC = /[\u0590-\u08ff]/;

/** By the tool's id and the title that its event brings. */
export function toolName(tool: unknown, title: unknown): string {
  const id = str(tool);
  const raw = str(title);
  const isForeign = LANG !== 'he' && id !== '' && (RAW_TOOL_ID.test(raw) || HEBREW_OR_ARABIC.test(raw));
  const usable = isForeign ? '' : raw;
  if (LANG === 'he' && HEBREW.test(usable)) return usable;
  const own = TOOLS[id];
  if (own) return inLang(own);
  if (LANG === 'en' && usable) return usable;
  const area = TOOL_PREFIX[id.split('.')[0] ?? ''];
  return area ? inLang(area) : usable || id.replace(/[._]+/g, ' ');
}

/** Such a name already says what is being done. */
const STEP_NAME =
  /^(asking|building|checking|creating|opening|planning|reading|running|updating|writing|searching|sending) /i;

const capFirst = (text: string) => text.charAt(0).toUpperCase() + text.slice(1);

/** The line of an agent that uses this tool. */
export const toolLine = (name: string) =>
  LANG === 'en' ? (STEP_NAME.test(name) ? capFirst(name) : `Using ${name}`) : name;

export const toolErrorLine = (name: string) => (LANG === 'he' ? `נכשל: ${name}` : `${capFirst(name)} failed`);
