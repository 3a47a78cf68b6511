// What the tools that agents use are called: "tool_" words for those that say more than their area does, else the area's.
import { str } from '../page/text.ts';
import { LANG } from './language.ts';
import { hasWord, t } from './words.ts';

/** Areas, the first part of a tool's id, that are called like another one. */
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

/** By the tool's id and the title that its event brings. */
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

/** Such a name already says what is being done. */
const STEP_NAME = /^[a-z]+ing\b/i;

const capFirst = (text: string) => text.charAt(0).toUpperCase() + text.slice(1);

/** The line of an agent that uses this tool. */
export const toolLine = (name: string) =>
  LANG === 'en' ? (STEP_NAME.test(name) ? capFirst(name) : `Using ${name}`) : name;

export const toolErrorLine = (name: string) => t('tk_toolErr', { tool: capFirst(name) });
