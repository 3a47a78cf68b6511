// Decides for the whole capture which labels and addresses change something. Most of the words are English and Hebrew;
// those for turning pages exist in every language of the app (`page-words.ts`). The patterns are strings, because
// functions inside the captured pages compile them too.
import { FILL_SENTINEL } from './fill-marker.ts';
import { inOneLine } from '../../shared/short-text.ts';
import { wordsOnPages } from './page-words.ts';
import { parseUrl } from './parse-url.ts';
import { isSecretName } from './secret-names.ts';

const wholeWords = (...words: string[]) => `\\b(?:${words.join('|')})\\b`;
const anywhere = (...words: string[]) => `(?:${words.join('|')})`;
const wholeLabel = (...words: string[]) => `^(?:${words.join('|')})$`;

const FORWARD_ARROWS = ['»', '›', '>>', '>', '▶', '▸', '⟩', '→'];
const BACKWARD_ARROWS = ['«', '‹', '<<', '<', '◀', '◂', '⟨', '←'];
const ARROW = `(?:${[...FORWARD_ARROWS, ...BACKWARD_ARROWS].join('|')})`;

/** A pattern for labels that consist of one of these words, with or without an arrow at either side. */
const pager = (...words: string[]) => `^(?:${ARROW}\\s*)?(?:${words.join('|')})(?:\\s*${ARROW})?$`;

/** A label that many pages give their arrows for screen readers, such as "go to the next page, 2". */
const toPage = (which: string) => `(?:(?:go to|show) (?:the )?)?${which} page(?:,? \\d{1,4})?`;

const MORE = ['(?:load|show|view) more(?: (?:data|rows|results|records|items|entries))?', 'more results'];
const MORE_HEBREW = ['טען עוד', 'הצג עוד', 'עוד תוצאות', 'טען עוד תוצאות'];

const PAGING_FORWARD = [
  pager('next', 'forward', wordsOnPages('next'), ...MORE, ...MORE_HEBREW),
  pager(toPage('next'), 'ל?(?:ה?עמוד|ה?דף) הבא'),
  wholeLabel(...FORWARD_ARROWS),
];

const PAGING_BACKWARD = [
  pager(toPage('prev(?:ious)?'), 'ל?(?:ה?עמוד|ה?דף) הקודם'),
  pager('prev', 'previous', 'back', wordsOnPages('previous')),
  wholeLabel(...BACKWARD_ARROWS),
];

/** Words and actions in an address that change something even by a plain GET request. */
const ACTING_URL_PATTERNS = [
  '(?:^|/)(?:log-?out|sign-?out|exit|disconnect)(?:[/?#]|$)',
  '(?:^|/)(?:delete|remove|destroy|purge|toggle|enable|disable)(?:[/?#]|$)',
  '[?&;](?:action|op|cmd|do)=(?:delete|remove|logout|destroy|purge|send|pay)\\b',
];
const DOWNLOAD = '\\.(?:pdf|xlsx?|csv|docx?|zip|rar|7z|exe|msi|dmg|pkg|apk)(?:[?#]|$)';
const OTHER_SCHEME = '^(?:mailto|tel|javascript|data|blob|file|chrome|chrome-extension|about):';

export const SAFETY = {
  DESTRUCTIVE_LABELS: [
    wholeWords('delete', 'remove', 'erase', 'destroy', 'wipe', 'purge', 'clear all', 'discard'),
    wholeWords(
      ...['pay', 'purchase', 'buy', 'checkout', 'order now', 'place order', 'subscribe', 'donate', 'charge'],
      'refund',
    ),
    wholeWords(
      ...['send', 'submit', 'publish', 'post', 'share', 'invite', 'approve', 'reject', 'confirm', 'apply'],
      ...['finish', 'complete'],
    ),
    wholeWords(
      ...[
        'save',
        'update',
        'create',
        'add new',
        'new record',
        'import',
        'sync',
        'merge',
        'assign',
        'transfer',
      ],
    ),
    wholeWords(
      ...['logout', 'log out', 'signout', 'sign out', 'disconnect', 'deactivate', 'unsubscribe'],
      ...['cancel subscription', 'cancel plan', 'cancel account', 'close account'],
    ),
    wholeWords('export', 'download', 'print', 'generate report', 'run report'),
    anywhere(
      ...['מחק', 'מחיקה', 'הסר', 'הסרה', 'נקה', 'שלם', 'תשלום', 'רכישה', 'לרכוש', 'הזמן', 'שלח', 'שליחה'],
      ...['פרסם', 'שמור', 'שמירה', 'עדכן', 'עדכון', 'צור', 'יצירה', 'הוסף', 'הוספה', 'אשר', 'אישור', 'דחה'],
      ...['בטל', 'ביטול', 'התנתק', 'יציאה', 'ייצוא', 'יצא', 'הורד', 'הורדה', 'הדפס', 'הדפסה', 'העבר', 'שיוך'],
      ...['מיזוג', 'ייבוא', 'סנכרן'],
    ),
  ],
  UNSAFE_URL_PATTERNS: [...ACTING_URL_PATTERNS, DOWNLOAD, OTHER_SCHEME],
  CLOSER_LABELS: [wholeLabel('×', '✕', '✖', 'x', 'close', 'dismiss', 'cancel', 'סגור', 'ביטול', 'סגירה')],
  PAGING_LABELS: [
    ...PAGING_FORWARD,
    ...PAGING_BACKWARD,
    pager('next', 'prev', 'previous', 'forward', 'back', 'first', 'last', toPage('(?:first|last)')),
    pager('הבא', 'הקודם', 'קדימה', 'אחורה', 'ראשון', 'אחרון'),
    pager(...MORE),
    pager(...MORE_HEBREW),
    pager('(?:(?:go to )?page|עמוד) \\d{1,4}(?:, current page)?'),
    pager('\\d{1,4}'),
    `^${ARROW}$`,
  ],
  PAGING_FORWARD,
  PAGING_BACKWARD,
  PAGE_SIZE_LABELS: [
    '^(?:rows|items|records|results|entries) pe?r page$',
    wholeLabel('page size', 'per page', 'show rows', 'rows per page', 'items per page', 'results per page'),
    wholeLabel(...['שורות בעמוד', 'תוצאות בעמוד', 'פריטים בעמוד', 'גודל עמוד', 'שורות לעמוד', 'מספר שורות']),
  ],
  FILL_SENTINEL,
  NO_FILL_LABELS: [
    wholeWords(
      ...['delete', 'remove', 'cancel', 'close', 'terminate', 'suspend', 'deactivate', 'archive', 'void'],
      ...['refund', 'chargeback'],
    ),
    anywhere(
      ...['מחק', 'מחיקה', 'בטל', 'ביטול', 'סגור', 'סגירה', 'השעה', 'השהה', 'העבר לארכיון', 'זיכוי', 'החזר'],
    ),
  ],
  SECRET_FIELD_PATTERNS: [
    anywhere(
      ...['password', 'passwd', 'pwd', 'secret', 'token', 'apikey', 'api_key', 'otp', '2fa', 'mfa', 'totp'],
      ...['pin', 'cvv', 'cvc', 'seed', 'recovery'],
    ),
    anywhere('סיסמה', 'סיסמא', 'קוד אימות', 'קוד חד', 'טוקן', 'מפתח api'),
  ],
  PAYMENT_FIELD_PATTERNS: [
    '(?:cc-?num|card-?num|cardnumber|creditcard|ccnumber|cvv|cvc|exp-?(?:date|month|year)|iban|swift|routing|account-?number|sort-?code)',
    anywhere('מספר כרטיס', 'כרטיס אשראי', 'תוקף', 'מספר חשבון', 'בנק', 'סניף'),
  ],
  COMMIT_LABELS: [
    wholeWords(
      ...['save', 'create', 'submit', 'send', 'add', 'update', 'confirm', 'apply', 'place order', 'pay'],
      'checkout',
    ),
    anywhere(
      ...['שמור', 'שמירה', 'צור', 'יצירה', 'שלח', 'שליחה', 'הוסף', 'הוספה', 'עדכן', 'עדכון', 'אשר', 'אישור'],
      ...['בצע', 'המשך'],
    ),
  ],
};

const SIGN_OUT = [wholeWords('log[ -]?out', 'sign[ -]?out'), anywhere('התנתק', 'יציאה')];

const compiled = new Map<string, RegExp>();

function matches(patterns: string[], text: string): boolean {
  return patterns.some((source) => {
    const pattern = compiled.get(source) ?? new RegExp(source, 'i');
    compiled.set(source, pattern);
    return pattern.test(text);
  });
}

export const isDestructiveLabel = (label: string) => matches(SAFETY.DESTRUCTIVE_LABELS, inOneLine(label));
export const isSignOutLabel = (label: string) => matches(SIGN_OUT, inOneLine(label));

/** Labels such as "Dismiss this notice", whose links hide a part of the page, maybe for good. */
const DISMISSALS = ["^(?:dismiss|hide|don[’']?t show|close)\\b", '^(?:הסתר|סגור|אל תציג)(?= |$)'];
export const isDismissal = (label: string) => matches(DISMISSALS, inOneLine(label));

/** Labels of links that only open a form. Nothing changes before the form is submitted. */
const OPENS_FORM = [
  wholeWords('create', 'add new', 'new record', 'add'),
  wholeWords('update (?:my |your )?(?:profile|account|details|password|settings|preferences)'),
  anywhere('צור', 'יצירה', 'הוסף', 'הוספה'),
  anywhere('(?:עדכן|עדכון) (?:ה?פרופיל|ה?חשבון|ה?פרטים|ה?סיסמה|ה?הגדרות)'),
];
export const opensForm = (label: string) =>
  matches(OPENS_FORM, inOneLine(label)) &&
  !isDestructiveLabel(
    OPENS_FORM.reduce((rest, one) => rest.replace(new RegExp(one, 'gi'), ''), inOneLine(label)),
  );

export const isCommitLabel = (label: string) => matches(SAFETY.COMMIT_LABELS, inOneLine(label));
/** Whether a field is for a secret. `text` contains all names and labels of the field. */
export const isSecretField = (text: string) =>
  isSecretName(text) || matches(SAFETY.SECRET_FIELD_PATTERNS, text);
export const isPaymentField = (text: string) => matches(SAFETY.PAYMENT_FIELD_PATTERNS, text);

/** Whether a control closes its dialog. The whole label must say so: "Close deal" changes something. */
export function isCloserLabel(label: string): boolean {
  const text = inOneLine(label);
  if (!text || text.length > 12 || !matches(SAFETY.CLOSER_LABELS, text)) return false;
  return /^(cancel|ביטול)$/i.test(text) || !isDestructiveLabel(text);
}

function isPageSizeLabel(label: string): boolean {
  const text = inOneLine(label);
  return text.length <= 24 && matches(SAFETY.PAGE_SIZE_LABELS, text);
}

/** Whether a control turns the pages of a list. "Save and next" doesn't count, since it also saves. */
export function isPagingLabel(label: string): boolean {
  const text = inOneLine(label);
  if (!text || text.length > 32 || isDestructiveLabel(text) || isPageSizeLabel(text)) return false;
  return matches(SAFETY.PAGING_LABELS, text);
}

export const isNoFillOption = (text: string) => matches(SAFETY.NO_FILL_LABELS, text);

/** Words in a path that change something. Not "new" and "edit", which lead to forms to capture. */
const WRITE_WORDS = new Set(
  (
    'delete remove destroy drop purge erase wipe truncate clear flush logout signout signoff activate deactivate enable ' +
    'disable toggle install uninstall reinstall upgrade revoke cancel ' +
    'unsubscribe pay charge refund checkout send approve reject reset impersonate switchuser su save create add insert ' +
    'update store submit import upsert apply commit persist bulk assign transfer merge'
  ).split(' '),
);

/**
 * The words in a part of an address, such as "delete" and "user" in "deleteUser". "settings" doesn't contain the word
 * "set".
 */
function urlWords(text: string): string[] {
  const spaced = text.replace(/([a-z0-9])([A-Z])/g, '$1 $2').replace(/([A-Z]+)([A-Z][a-z])/g, '$1 $2');
  return spaced.toLowerCase().match(/[a-z0-9]+/g) ?? [];
}

export const isWriteWord = (word: string) => WRITE_WORDS.has(word);
export const hasWriteWord = (text: string) => urlWords(text).some(isWriteWord);

/** Words that change something only as the value of an action, as in "?action=take". In a path they may name pages. */
const ACTIONS = new Set('set take untake steal claim'.split(' '));
export const isWriteAction = (value: string) =>
  urlWords(value).some((word) => isWriteWord(word) || ACTIONS.has(word));

/** Names of parameters that change something, whatever their value is: "delete=5", "MoveRuleDown=1". */
const ACTING_NAMES = new Set('delete remove destroy purge erase wipe save move reorder dismiss'.split(' '));
/** Names that a button's parameter may have. They count only if the value is a button's label: not in "create=1". */
const BUTTON_NAMES = new Set('add create insert update send approve reject'.split(' '));
const ANY_BUTTON = /^(?:submit|commit|button|btn)$/;
/** Button labels that don't tell whether something changes, because buttons beside a search have them too. */
const PLAIN_LABEL = /^(?:submit|commit|apply|reset|clear)$/;
const isLabel = (value: string) => /^[\p{Lu}\p{Lo}]/u.test(value);

/**
 * Whether a parameter shows a click on a button that changes something. A form sent by GET has the button's name and
 * label in its address, as in "?name=all&save=Save".
 */
export function isWriteParameter(name: string, value: string): boolean {
  const words = urlWords(name);
  if (!value || /^(?:0|no|off|false)$/i.test(value) || /^(?:is|has)$/.test(words[0] ?? '')) return false;
  if (words.some((word) => ACTING_NAMES.has(word))) return true;
  const last = words.at(-1) ?? '';
  if (BUTTON_NAMES.has(last)) return isLabel(value);
  return (
    ANY_BUTTON.test(last) && urlWords(value).some((word) => isWriteWord(word) && !PLAIN_LABEL.test(word))
  );
}

const CREDENTIAL_KEYS = /^(?:token|access_token|refresh_token|id_token|password|secret|session|api_key)$/i;

/** Whether the address shows that opening it changes something, even if it ends like the address of a file. */
export const isActingUrl = (address: string) => matches(ACTING_URL_PATTERNS, address);
export const isDownload = (address: string) => matches([DOWNLOAD], address);
export const hasOtherScheme = (address: string) => matches([OTHER_SCHEME], address);

/** Whether a link must not be opened, such as one that changes something, starts a download or contains a login. */
export function isUnsafeUrl(address: string): boolean {
  const text = address.trim();
  const url = text ? parseUrl(text, 'https://relative.invalid/') : null;
  if (!url || url.username || url.password) return true;
  if ([...url.searchParams.keys()].some((key) => CREDENTIAL_KEYS.test(key))) return true;
  return matches(SAFETY.UNSAFE_URL_PATTERNS, text);
}
