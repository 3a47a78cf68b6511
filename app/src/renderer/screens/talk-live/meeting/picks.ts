// The agents chosen for a meeting, each with a voice and a colour.
import type { Agent } from '../routes.ts';
import { t } from '../words.ts';

export interface MeetingPick extends Agent {
  voice: string;
  color: string;
}

export const LEAST = 2;

const COLORS = ['#7C7CF0', '#34D399', '#FBBF24', '#F472B6', '#60A5FA', '#A78BFA', '#22D3EE', '#FB923C'];
const OTHERS = { voice: 'alloy', color: '#9b97b8' };

/** Removes an agent that is chosen. Adds any other agent, with an unused voice if there is one. */
export function togglePick(
  picked: readonly MeetingPick[],
  { id, name, role }: Agent,
  voices: readonly string[],
): MeetingPick[] {
  if (picked.some((one) => one.id === id)) return picked.filter((one) => one.id !== id);
  const count = picked.length;
  const free = voices.find((voice) => !picked.some((one) => one.voice === voice));
  const voice = free ?? voices[count % voices.length] ?? OTHERS.voice;
  return [...picked, { id, name: name || t('agent'), role, voice, color: COLORS[count % COLORS.length]! }];
}

/** The chosen agent with this id. There is a default, because the platform may name an agent that wasn't chosen. */
export const speakerOf = (picked: readonly MeetingPick[], id: string) =>
  picked.find((one) => one.id === id) ?? { ...OTHERS, name: t('agent') };

const TASK_WORDS = /חפש|תחפש|בדוק|תבדוק|מצא|תמצא|search|google|find/i;

/** The agent that is named in the owner's line, and whether the line gives it a task. */
export function readOwnersLine(text: string, picked: readonly MeetingPick[]) {
  const named = picked.find(({ name }) => text.includes(name));
  return { named, isTask: named !== undefined && TASK_WORDS.test(text) };
}
