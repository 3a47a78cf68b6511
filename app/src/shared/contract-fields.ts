// What signers can fill in on a contract.

/** What the answer is. It decides which rules a field can have, and how its answer is checked and shown. */
export type Answer = 'text' | 'number' | 'date' | 'choice' | 'tick' | 'signature' | 'file';

interface FieldFacts {
  /** Its English name. It is translated by the words of the contracts screen. */
  name: string;
  answer: Answer;
  /** Its answer can decide whether another field is asked. */
  showsOthers?: true;
  /** The answer is written from left to right in any language. */
  isLeftToRight?: true;
  /** The size of a new field, as shares of the page. */
  box?: readonly [width: number, height: number];
  /** The most characters; 500 if missing. */
  longest?: number;
}

/** To add a type, add a row. The compiler finds each place that needs more, such as the name in the words. */
export const CONTRACT_FIELDS = {
  signature: { name: 'Signature', answer: 'signature' },
  initials: { name: 'Initials', answer: 'signature' },
  text: { name: 'Text', answer: 'text', showsOthers: true },
  multiline: { name: 'Long text', answer: 'text', box: [0.28, 0.14], longest: 3000 },
  email: { name: 'Email', answer: 'text', isLeftToRight: true },
  phone: { name: 'Phone', answer: 'text', isLeftToRight: true },
  number: { name: 'Number', answer: 'number', isLeftToRight: true },
  date: { name: 'Date', answer: 'date' },
  checkbox: { name: 'Checkbox', answer: 'tick', showsOthers: true, box: [0.06, 0.07] },
  select: { name: 'Dropdown', answer: 'choice', showsOthers: true },
  radio: { name: 'Choose one', answer: 'choice', showsOthers: true, box: [0.28, 0.18] },
  attachment: { name: 'Attachment', answer: 'file' },
} as const satisfies Record<string, FieldFacts>;

export type ContractField = keyof typeof CONTRACT_FIELDS;

/** Undefined for a type that only a later version knows. */
export const fieldFacts = (type: string): FieldFacts | undefined =>
  Object.hasOwn(CONTRACT_FIELDS, type) ? CONTRACT_FIELDS[type as ContractField] : undefined;

export const answerOf = (type: string) => fieldFacts(type)?.answer;

/** Whether the answer is a text that can be sent along beforehand, such as from a table. */
export const isData = (type: string) => ['text', 'number', 'date', 'choice'].includes(answerOf(type) ?? '');

export const longestAnswer = (type: string) => fieldFacts(type)?.longest ?? 500;
