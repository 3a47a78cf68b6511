// Words for what an agent does, since the names of its tools say nothing to the owner.
import type { RunEvent } from '../routes.ts';
import { asText } from '../../host/index.ts';
import { plain, readable } from '../text.ts';
import { t } from '../words.ts';

const READS = [
  'brain',
  'memory',
  'conversation',
  'workspace',
  'knowledge',
  'agents?',
  'data',
  'record',
  'connections',
  'mcp',
  'skill[.]list',
  'sidebar',
  'notebook',
].join('|');

/** The words for a step, by the name of the tool that the agent uses. The first pattern that matches decides. */
const STEPS = [
  ['s_save', /^(memory[.]write|workspace[.]write|data[.]set|skill[.]save)/],
  ['s_plan', /^agent[.](plan|flow|task|goal)/],
  ['s_team', /^(teams?|agent[.]delegat)/],
  [
    's_check',
    /^(web[.]screenshot|image[.]read|media[.]transcribe|video[.]local_probe|agent[.]critique|zevovozo[.]mcp[.]job_status)/,
  ],
  ['s_web', /^(web|research|browser)[.]/],
  [
    's_read',
    new RegExp(`^(${READS})(?!\\w)|[.](read|list|get|inspect|query|count|status|manifest|overview|search)$`),
  ],
  ['s_image', /^(image|design)[.]/],
  ['s_video', /^(video|avatars|audio|voice)[.]/],
  ['s_site', /^(zevovozo|apps?|screen)[.]/],
  ['s_mail', /^(audience|email|sender)[.]/],
  ['s_doc', /^(documents?|docs|slides|presentation|sheet|drive|contracts|pdf)[.]/],
  ['s_files', /^(code|computer|desktop|files?)[.]/],
] as const;

/** The words for one step. Empty if there is nothing to show but a tool's name. */
export function stepWords({
  title,
  message,
  metadata,
}: Pick<RunEvent, 'title' | 'message' | 'metadata'>): string {
  const tool = asText(metadata.tool);
  const [key] = STEPS.find(([, names]) => names.test(tool)) ?? [];
  if (!key) return readable(title || message);
  const [, searched = ''] = /query: (.*?)(?: · |$)/.exec(asText(metadata.arg_detail)) ?? [];
  const query = key === 's_web' && plain(searched).slice(0, 90);
  return query ? `${t(key)}: ${query}` : t(key);
}
