// The chat that builds flows, by script: it recognises a message's subject and proposes one valid change.
import { asText, refuse, type Routes } from '../server/routes.ts';
import { BASE, expectVersion, type RouteHelpers } from './route-helpers.ts';
import type { Field, FlowDocument, Step } from './records.ts';

interface Change {
  /** Matches messages about this change. */
  about: RegExp;
  reply: [english: string, hebrew: string];
  /** Undefined if the document already has this change. */
  apply(document: FlowDocument, isHebrew: boolean): FlowDocument | undefined;
}

export function authorRoutes({ write, ofProfile }: RouteHelpers): Routes {
  return {
    [`POST ${BASE}/profiles/{profile}/author`]: write(
      ofProfile(({ draft, version }, _, { body }) => {
        expectVersion(version, body.version);
        const message = asText(body.message).trim();
        if (!message) throw refuse(422, 'message_required');
        const isHebrew = /[א-ת]/.test(message);
        for (const { about, reply, apply } of changes) {
          const document = about.test(message) && apply(structuredClone(draft), isHebrew);
          if (document) return { reply: reply[isHebrew ? 1 : 0], document, base_version: version };
        }
        return {
          reply: isHebrew
            ? 'הוספתי את זה לשלב המתאים. כל השאר נשאר כמו שהיה.'
            : 'I’ve written that into the step it belongs to. Everything else stays as it is.',
          document: withInstructions(draft, message),
          base_version: version,
        };
      }),
    ),
  };
}

const slug = (at: number) => `${Date.now()}_${at}`;

/**
 * Adds a field, which the first step asks for and each confirmation reads back. Undefined if the flow already has such
 * a field.
 */
function withField(document: FlowDocument, field: Field): FlowDocument | undefined {
  if (document.fields.some(({ key, kind }) => key === field.key || (kind !== 'text' && kind === field.kind)))
    return undefined;
  const asks = ({ id, kind }: Step) => id === document.start || kind === 'confirm';
  return {
    ...document,
    fields: [...document.fields, field],
    nodes: document.nodes.map((step) =>
      asks(step) ? { ...step, required: [...step.required, field.key] } : step,
    ),
  };
}

/** Adds the message to the instructions of the step that it names, else of the first step. */
function withInstructions(document: FlowDocument, message: string): FlowDocument {
  const named = document.nodes.find(({ title }) => title && message.includes(title));
  const id = named?.id ?? document.start;
  // the message may ask to apply a recommendation from the app's insights into past calls: it then begins with an
  // introduction and a colon, which don't belong in the instructions
  const words = message.slice(message.indexOf(': ') + 1).trim();
  return {
    ...document,
    nodes: document.nodes.map((step) =>
      step.id === id ? { ...step, instructions: `${step.instructions}\n${words}`.trim() } : step,
    ),
  };
}

const changes: Change[] = [
  {
    about: /e-?mail|אימייל|מייל/i,
    reply: [
      'I’ll ask for an email address, and read it back before saving.',
      'אבקש כתובת אימייל ואקריא אותה לפני השמירה.',
    ],
    apply: (document, isHebrew) =>
      withField(document, {
        ...{ key: 'email', label: isHebrew ? 'כתובת אימייל' : 'Email address' },
        ...{ kind: 'email', choices: [] },
      }),
  },
  {
    about: /delivery|address|משלוח|כתובת/i,
    reply: ['I’ll ask where to deliver.', 'אשאל לאן לשלוח.'],
    apply: (document, isHebrew) =>
      withField(document, {
        ...{ key: 'address', label: isHebrew ? 'כתובת למשלוח' : 'Delivery address' },
        ...{ kind: 'text', choices: [] },
      }),
  },
  {
    about: /price|cost|question about|מחיר|שאלה על/i,
    reply: [
      'I’ve added a question about prices. Please check the answer before you save.',
      'הוספתי שאלה על מחירים. כדאי לבדוק את התשובה לפני השמירה.',
    ],
    apply(document, isHebrew) {
      const title = isHebrew ? 'מחירים' : 'Prices';
      if (document.topics.some((topic) => topic.title === title)) return undefined;
      const answer = isHebrew
        ? 'המחיר תלוי בהזמנה. נשלח אותו בכתב לפני שמתחילים.'
        : 'The price depends on your order. You’ll get it in writing before we start.';
      return { ...document, topics: [...document.topics, { id: `topic_${slug(1)}`, title, answer }] };
    },
  },
  {
    about: /call ?back|לחזור|שיחה חוזרת/i,
    reply: [
      'The agent now saves a callback request in the place of a lead.',
      'מעכשיו תישמר בקשה לשיחה חוזרת במקום ליד.',
    ],
    apply: (document) =>
      document.nodes.some(({ action }) => action === 'save_lead')
        ? {
            ...document,
            nodes: document.nodes.map((step) =>
              step.action === 'save_lead' ? { ...step, action: 'request_callback' } : step,
            ),
          }
        : undefined,
  },
];
