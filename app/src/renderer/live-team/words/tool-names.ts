// Names for the tools that agents use, from the texts for single tools ("tool_…") and for groups of tools ("area_…").
import { str } from '../page/text.ts';
import { LANG } from './language.ts';
import { hasWord, t } from './words.ts';

/** Areas (the first part of a tool's id) that share the name of another area. */
const SAME_AREA: Record<string, string> = {
  entity: 'db',
  files: 'file',
  voice: 'phone',
  teams: 'agents',
  knowledge: 'brain',
};

const RAW_TOOL_ID = /^\w+(\.\w+)+$/;
const HEBREW = /[\u0590-\u05ff]/;
const HEBREW_OR_ARABIC = /[\u0590-\u08ff]/;

/** The name of a tool. `title` is the title of the run's event about it, used if its language fits the page. */
export function toolName(tool: unknown, title: unknown): string {
  const id = str(tool);
  const raw = str(title);
  const isForeign = LANG !== 'he' && id !== '' && (RAW_TOOL_ID.test(raw) || HEBREW_OR_ARABIC.test(raw));
  const usable = isForeign ? '' : raw;
  if (LANG === 'he' && HEBREW.test(usable)) return usable;
  const own = `tool_${id}`;
  if (hasWord(own)) return t(own);
  if (LANG === 'en' && usable) return usable;
  const prefix = id.split('.')[0] ?? '';
  const area = `area_${SAME_AREA[prefix] ?? prefix}`;
  return hasWord(area) ? t(area) : usable || id.replace(/[._]+/g, ' ');
}

/** Matches names such as "Searching the web", which already say what is done and need no "Using" before them. */
const STEP_NAME = /^[a-z]+ing\b/i;

const capFirst = (text: string) => text.charAt(0).toUpperCase() + text.slice(1);

/** What an agent's card says while the agent uses this tool. */
export const toolLine = (name: string) =>
  LANG === 'en' ? (STEP_NAME.test(name) ? capFirst(name) : `Using ${name}`) : name;

export const toolErrorLine = (name: string) => t('tk_toolErr', { tool: capFirst(name) });
