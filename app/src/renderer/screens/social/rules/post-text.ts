// Words for a post's error, and names of the people who write under it.
import { pickLanguage } from '../../kits/social/index.ts';
import { named } from '../words.ts';

/** `error` is a code, perhaps with ": details", or a sentence. */
export function postErrorText(error = ''): string {
  const code = error.split(':', 1)[0]!.trim();
  return named('gantt.errors', code, '') || pickLanguage(error);
}

export type Person = string | { name?: string; display_name?: string; username?: string } | null | undefined;

export function personName(person: Person): string {
  if (!person) return '';
  if (typeof person === 'string') return person;
  return person.name || person.display_name || person.username || '';
}

export const firstName = (person: Person) => personName(person).replace(/^@/, '').trim().split(/\s+/)[0]!;
