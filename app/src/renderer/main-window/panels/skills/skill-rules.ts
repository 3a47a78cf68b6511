import type { Skill, SkillList } from '../../../../shared/records/panel.ts';

const MOST_TOOL_NAMES = 8;
const RAW_TOOL_ID = /^[a-z0-9_]+([.:][a-z0-9_]+)+$/;

/** The number of steps that use a tool, and the names of the tools that have a readable name. */
export function recipeOf({ recipe }: Skill, { tool_labels, generic_label }: SkillList) {
  const tools = (recipe ?? []).flatMap(({ tool }) => tool || []);
  const labels = new Map(Object.entries(tool_labels ?? {}));
  const names = tools
    .flatMap((tool) => labels.get(tool) || [])
    .filter((name) => name !== generic_label && !RAW_TOOL_ID.test(name));
  return { steps: tools.length, names: [...new Set(names)].slice(0, MOST_TOOL_NAMES) };
}

/** The skill's inputs from the names that the owner typed. Names that were there before keep their descriptions. */
export function inputsOf(typed: string, before: Skill['inputs']) {
  return typed
    .split(',')
    .flatMap((piece) => piece.trim() || [])
    .map((name) => ({ name, description: before?.find((input) => input.name === name)?.description ?? '' }));
}
