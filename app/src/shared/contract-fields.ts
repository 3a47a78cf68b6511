// The fields that signers can fill in on a contract.

/**
 * The kind of answer that a field gets. It decides which rules the owner can set for the answer, such as a minimum
 * value, and how the answer is checked and shown.
 */
export type Answer = 'text' | 'number' | 'date' | 'choice' | 'tick' | 'signature' | 'file';

interface FieldFacts {
  /** The field's English name. The words of the contracts screen translate it. */
  name: string;
  answer: Answer;
  /** Whether this field's answer can decide whether another field is asked. */
  showsOthers?: true;
  /** Whether the answer is written from left to right in every language. */
  isLeftToRight?: true;
  /** The size of a new field, as shares of the page. */
  box?: readonly [width: number, height: number];
  /** The most characters that an answer may have; 500 if missing. */
  longest?: number;
}

/** The types of fields. To add one, add a row. The compiler then reports each place where the new type is missing. */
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

/** The facts about a type of field. Undefined for a type that only a later version of the app knows. */
export const fieldFacts = (type: string): FieldFacts | undefined =>
  Object.hasOwn(CONTRACT_FIELDS, type) ? CONTRACT_FIELDS[type as ContractField] : undefined;

export const answerOf = (type: string) => fieldFacts(type)?.answer;

/** Whether the answer can be filled in for the signer beforehand, for example from a table. */
export const isData = (type: string) => ['text', 'number', 'date', 'choice'].includes(answerOf(type) ?? '');

export const longestAnswer = (type: string) => fieldFacts(type)?.longest ?? 500;
