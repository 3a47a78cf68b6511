/**
 * How applications in each of the app's languages name what a capture has to recognise. The English words are in the
 * patterns that use these lists, since an application in any language may use English words.
 */
import type { LanguageCode } from '../../shared/languages.ts';

/** One language's words, as parts of a regular expression. A text is empty if the language has no such word. */
interface PageWords {
  /** The words for passwords, tokens and other secrets. */
  secret: string;
  key: string;
  /** A word such as "secret" before, or behind, the word for "key". Such a key's value is always hidden. */
  secretBeforeKey?: string;
  secretBehindKey?: string;
  /** The labels of controls that lead to the next and to the previous page of a list. */
  next: string;
  previous: string;
  /** The word for "loading", as in "Loading…". */
  loading: string;
  /** The word for "is", as in "The password is …". */
  is: string;
  /** The word for "is" in languages that put it at the end, as in "Your password 5ecre7 is". */
  isBehind?: string;
  /** The words for "to", "of" and "records", as in "1 to 20 of 60 records". */
  to: string;
  of: string;
  records: string;
}

type Rows = Record<string, PageWords>;

const SPACED = {
  de: {
    ...{
      secret: '(?:pa(?:ss|ß)|kenn)w(?:ort(?:e?s)?|(?:ö|oe)rter)|geheimnis',
      key: 'schl(?:ü|ue?)ssel',
      secretBeforeKey: 'geheimer?',
    },
    ...{ next: 'weiter|nächste', previous: 'zurück', loading: 'wird geladen', is: 'ist|lautet' },
    ...{ to: 'bis', of: 'von', records: 'einträge|datensätze|ergebnisse' },
  },
  nl: {
    ...{ secret: 'wachtwoord(?:en)?|paswoord|geheim', key: 'sleutel' },
    ...{ next: 'volgende', previous: 'vorige', loading: 'wordt geladen', is: 'is' },
    ...{ to: 'tot', of: 'van', records: 'resultaten|rijen' },
  },
  es: {
    secret: String.raw`contrase[nñ]as?|clave[ _](?:secreta|de[ _]acceso)|secreto`,
    ...{ key: 'clave', secretBehindKey: 'secreta' },
    ...{ next: 'siguiente', previous: 'anterior', loading: 'cargando', is: 'es' },
    ...{ to: 'al?', of: 'de', records: 'resultados|registros|elementos' },
  },
  fr: {
    secret: String.raw`mots?[ _-]?(?:de[ _-]?)?passe|mdp(?<!\p{L}mdp)|jeton`,
    ...{ key: 'cl[eé]f?', secretBehindKey: 'secr[eè]te' },
    ...{ next: 'suivante?', previous: 'précédente?', loading: 'chargement', is: 'est' },
    ...{ to: 'à', of: 'sur', records: 'résultats|enregistrements|éléments' },
  },
  'pt-br': {
    ...{ secret: 'senhas?|palavra[ _-]passe|segredo', key: 'chave', secretBehindKey: 'secreta' },
    ...{ next: 'próxim[oa]', previous: 'anterior', loading: 'carregando', is: 'é' },
    ...{ to: 'até', of: 'de', records: 'resultados|registros|itens' },
  },
  it: {
    ...{ secret: 'parola(?! chiave)|segreto', key: 'chiave', secretBehindKey: 'segreta' },
    ...{ next: 'avanti|successivo', previous: 'indietro', loading: 'caricamento', is: 'è' },
    ...{ to: 'al?', of: 'di', records: 'risultati|elementi' },
  },
  tr: {
    // without "parola chiave", which is Italian for a keyword and not a password
    secret: 'parola(?! chiave)(?:s[ıi]|n[ıi]z)?|[sş][iİ]fre(?:m|s[iİ]|n[iİ]z)?|belirte(?:[cç]|ci)',
    ...{ key: 'anahtar[ıi]?', secretBeforeKey: 'gizli' },
    ...{ next: 'sonraki', previous: 'önceki', loading: 'yükleniyor', is: '' },
    ...{ to: '', of: '', records: 'kayıt|sonuç' },
  },
  pl: {
    ...{ secret: 'has[lł][oa]|sekret', key: 'klucz', secretBeforeKey: 'tajny' },
    ...{ next: 'dalej|następn[ay]', previous: 'wstecz|poprzedni(?:a)?', loading: 'ładowanie', is: 'jest' },
    ...{ to: 'do', of: 'z', records: 'wynik|rekord|pozycj' },
  },
  ru: {
    secret: String.raw`парол\p{L}*|секрет|токен`,
    ...{ key: 'ключ', secretBeforeKey: 'секретный' },
    ...{ next: 'следующ(?:ая|ий)|далее', previous: 'предыдущ(?:ая|ий)|назад' },
    ...{ loading: 'загрузка|загружается', is: '', to: 'до', of: 'из', records: 'запис|результат|строк' },
  },
  he: {
    secret: String.raw`סי?סמ\p{L}*|טוקן|אסימון|סוד(?<![ימ]סוד)`,
    ...{ key: 'מפתח', secretBehindKey: 'סודי' },
    ...{ next: 'הבא|קדימה', previous: 'הקודם|אחורה', loading: 'טוען', is: 'הוא|היא' },
    ...{ to: 'עד', of: 'מתוך', records: 'רשומות|תוצאות|שורות' },
  },
  ar: {
    secret: String.raw`كلم(?:ة|ه|ات) ?(?:ال)?(?:مرور|سر)|رمز ?(?:ال)?(?:مرور|مميز|سري|دخول|وصول)|رقم ?(?:ال)?سري|باسوو?رد|توكن`,
    ...{ key: 'مفتاح', secretBehindKey: '(?:ال)?سري' },
    ...{ next: 'التالي|التالية', previous: 'السابق|السابقة', loading: 'تحميل', is: 'هو|هي' },
    ...{ to: 'إلى|الى', of: 'من', records: 'نتيجة|نتائج|سجل' },
  },
  fa: {
    secret: 'رمز ?(?:عبور|ورود)|گذر[ \u200c]?واژه|پسوو?رد|کلمه ?عبور|توکن',
    ...{ key: 'کلید', secretBehindKey: 'مخفی' },
    ...{ next: 'بعدی', previous: 'قبلی', loading: 'بارگذاری|بارگیری', is: '', isBehind: 'است' },
    ...{ to: 'تا', of: 'از', records: 'نتیجه|مورد' },
  },
  ur: {
    ...{ secret: 'پاس ?ورڈ|ٹوکن', key: 'کنجی', secretBeforeKey: 'خفیہ' },
    ...{ next: 'اگلا', previous: 'پچھلا', loading: 'لوڈ ہو', is: '', isBehind: 'ہے' },
    ...{ to: 'سے', of: 'میں سے', records: '' },
  },
  hi: {
    ...{ secret: 'पासवर्ड|कूटशब्द|टोकन', key: 'कुंजी', secretBeforeKey: 'गुप्त|एपीआई' },
    ...{ next: 'अगला', previous: 'पिछला', loading: 'लोड हो', is: '', isBehind: 'है' },
    ...{ to: 'से', of: 'में से', records: 'परिणाम|रिकॉर्ड' },
  },
} satisfies Rows;

/** Languages that are written without spaces, so that other words may stand directly before and after these words. */
const JOINED = {
  ja: {
    secret: 'パスワード(?!ポリシー)|パスフレーズ|パスコード|暗証番号|秘密鍵|シークレット|トークン',
    ...{ key: 'キー|鍵', next: '次へ|次のページ', previous: '前へ', loading: '読み込み', is: 'は' },
    ...{ to: '', of: '', records: '件(?!ずつ)' },
  },
  ko: {
    secret: '비밀 ?번호(?! ?정책)|비번|암호(?!화)|패스워드|시크릿|토큰',
    ...{ key: '키', secretBeforeKey: '비밀', next: '다음', previous: '이전' },
    ...{ loading: '로딩|불러오는', is: '는|은', to: '', of: '', records: '건|개(?!씩)' },
  },
  zh: {
    secret: '密[码碼钥鑰匙](?!策略|长度)|私[钥鑰]|口令|令牌|授[权權][码碼]',
    ...{ key: '鍵', next: '下一[页頁]', previous: '上一[页頁]', loading: '加载|載入', is: '是|为' },
    ...{ to: '至', of: '', records: '[条條](?!/)' },
  },
} satisfies Rows;

/** The rows of all languages. Doesn't compile if a language of the app has no row. */
const ALL: Record<Exclude<LanguageCode, 'en'>, PageWords> = { ...SPACED, ...JOINED };

/** Makes a pattern of the words that the given languages have for one thing. */
const wordsIn = (rows: Rows) => (thing: keyof PageWords) =>
  Object.values(rows)
    .flatMap((row) => row[thing] || [])
    .join('|');

export const spacedWords = wordsIn(SPACED);
export const joinedWords = wordsIn(JOINED);
export const wordsOnPages = wordsIn(ALL);
