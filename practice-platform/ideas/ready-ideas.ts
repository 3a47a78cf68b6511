// Ideas are combined from a kind of app for each category, and the people it is for.

export type Language = 'en' | 'he';
type Both = Record<Language, string>;

/** Title, concept and problem. "@" is replaced by the people the app is for. */
type Texts = [title: string, idea: string, problem: string];

// prettier-ignore
const kinds: [category: string, en: Texts, he: Texts][] = [
  ['saas',
    ['Client portal for @', 'One page where the customers of @ find their orders, invoices and messages.', 'Customers call to ask for things that were already sent to them.'],
    ['אזור אישי ל@', 'עמוד אחד שבו הלקוחות של @ מוצאים הזמנות, חשבוניות והודעות.', 'לקוחות מתקשרים לבקש דברים שכבר נשלחו אליהם.']],
  ['marketplace',
    ['Used equipment market for @', 'A local marketplace where @ buy, sell and rent out equipment, with verified sellers, a deposit that is held until pickup, and an alert when something on the wish list comes up nearby.', 'Good equipment sits unused while a neighbor buys the same thing new.'],
    ['לוח ציוד יד שנייה ל@', 'זירה מקומית שבה @ קונים, מוכרים ומשכירים ציוד, עם מוכרים מאומתים ופיקדון שנשמר עד האיסוף.', 'ציוד טוב עומד ללא שימוש, והעסק השכן קונה אותו חדש.']],
  ['ai_tool',
    ['Review replies for @', 'Drafts a personal reply to every online review, in the tone that @ use with their customers.', 'Reviews go unanswered for weeks.'],
    ['מענה לביקורות ל@', 'טיוטת תשובה אישית לכל ביקורת ברשת, בסגנון של @.', 'ביקורות נשארות שבועות בלי מענה.']],
  ['productivity',
    ['Opening checklist for @', 'Daily opening and closing routines for @, checked off on a phone.', 'Steps get skipped whenever the owner is away.'],
    ['צ׳קליסט פתיחה ל@', 'משימות פתיחה וסגירה יומיות ל@, שמסמנים בטלפון.', 'כשבעל העסק לא נמצא, מדלגים על שלבים.']],
  ['ecommerce',
    ['Gift cards for @', 'Lets @ sell gift cards online and redeem them with a scan.', 'Paper vouchers get lost and nobody knows how many are still out.'],
    ['שוברי מתנה ל@', 'מכירת שוברי מתנה באתר ומימוש בסריקה, ל@.', 'שוברי נייר הולכים לאיבוד ואין מעקב אחרי היתרה.']],
  ['health',
    ['Safety log for @', 'Records hygiene checks and incidents at @, ready for the next inspection.', 'The binder is never up to date when the inspector comes.'],
    ['יומן בטיחות ל@', 'תיעוד בדיקות היגיינה ואירועים ל@, מוכן לביקורת הבאה.', 'הקלסר אף פעם לא מעודכן כשהמפקח מגיע.']],
  ['education',
    ['Staff training for @', 'Five-minute lessons and quizzes that get new hires at @ up to speed.', 'Every new hire is taught the same things from scratch.'],
    ['הדרכת עובדים ל@', 'שיעורים של חמש דקות ובחנים לעובדים חדשים של @.', 'כל עובד חדש לומד את אותם דברים מההתחלה.']],
  ['finance',
    ['Cash flow forecast for @', 'Shows @ what will be in the bank in 30, 60 and 90 days.', 'Slow months come as a surprise.'],
    ['תחזית תזרים ל@', 'תחזית של היתרה בבנק בעוד 30, 60 ו־90 יום, ל@.', 'חודשים חלשים מגיעים בהפתעה.']],
  ['social',
    ['Regulars’ club for @', 'A members’ space where @ share news, polls and early offers.', 'Posts on social networks reach only a few of the regulars.'],
    ['מועדון לקוחות ל@', 'קהילה שבה @ משתפים חדשות, סקרים והטבות מוקדמות.', 'פוסטים ברשתות מגיעים רק לחלק קטן מהלקוחות הקבועים.']],
  ['developer',
    ['Booking widget for @', 'A widget and an API that web designers drop into the sites of @.', 'Designers rebuild the same form for every client.'],
    ['רכיב הזמנות ל@', 'רכיב ו־API שבוני אתרים משלבים באתרים של @.', 'בוני אתרים בונים את אותו טופס מחדש לכל לקוח.']],
  ['marketing',
    ['Referral rewards for @', 'Gives every customer of @ a personal link, and a reward when a friend uses it.', 'Word of mouth brings the most customers, yet nobody is thanked for it.'],
    ['חבר מביא חבר ל@', 'קישור אישי לכל לקוח של @, והטבה כשחבר משתמש בו.', 'רוב הלקוחות מגיעים מפה לאוזן, ואף אחד לא מקבל על זה תודה.']],
  ['hr',
    ['Shift swaps for @', 'Staff at @ trade shifts among themselves, and the manager approves with a tap.', 'Swaps get buried in the group chat.'],
    ['החלפת משמרות ל@', 'העובדים של @ מחליפים משמרות ביניהם, והמנהל מאשר בלחיצה.', 'בקשות להחלפה נבלעות בקבוצת הוואטסאפ.']],
  ['real_estate',
    ['Location finder for @', 'Compares storefronts for @ by rent, foot traffic and nearby competitors.', 'A five-year lease gets signed on a gut feeling.'],
    ['איתור נכס ל@', 'השוואת נכסים ל@ לפי שכירות, תנועת עוברים ושבים ומתחרים.', 'חותמים על חוזה לחמש שנים לפי תחושת בטן.']],
  ['food',
    ['Team lunches for @', 'Collects the lunch orders at @ by eleven and sends them to one restaurant.', 'Ordering lunch takes longer than eating it.'],
    ['ארוחות צוות ל@', 'איסוף הזמנות הצהריים של @ עד אחת־עשרה, ושליחה למסעדה אחת.', 'להזמין אוכל לוקח יותר זמן מלאכול אותו.']],
  ['travel',
    ['Trade show planner for @', 'Keeps flights, hotels and meetings in one plan when @ go to a trade show.', 'The details of a trip are spread over a dozen emails.'],
    ['תכנון נסיעות לתערוכות ל@', 'טיסות, מלונות ופגישות בתוכנית אחת, ל@.', 'פרטי הנסיעה מפוזרים בעשרות מיילים.']],
  ['gaming',
    ['Prize wheel for @', 'A spin after each visit, with prizes and odds that @ set themselves.', 'First-time customers have no reason to come back soon.'],
    ['גלגל פרסים ל@', 'סיבוב אחרי כל ביקור, עם פרסים וסיכויים לבחירת @.', 'ללקוחות חדשים אין סיבה לחזור בקרוב.']],
  ['fitness',
    ['Stretch breaks for @', 'Short routines and a friendly team challenge for people who work at @.', 'Long days on their feet leave staff with sore backs.'],
    ['הפסקות מתיחה ל@', 'תרגילים קצרים ואתגר קבוצתי לעובדים של @.', 'ימים ארוכים בעמידה נגמרים בכאבי גב.']],
  ['legal',
    ['Permit reminders for @', 'Tracks the licenses, insurance and contracts of @ and warns before they expire.', 'An expired permit is usually discovered with the fine.'],
    ['תזכורות רישוי ל@', 'מעקב אחרי רישיונות, ביטוחים וחוזים של @, עם התראה לפני שהם פגים.', 'מגלים שהרישיון פג רק כשמגיע הקנס.']],
  ['crm',
    ['Quote follow-ups for @', 'Reminds @ whom to call back, and shows which quotes turn into orders.', 'Half of all quotes are never followed up.'],
    ['מעקב הצעות מחיר ל@', 'תזכורת למי לחזור, ואילו הצעות של @ הפכו להזמנות.', 'לחצי מהצעות המחיר אף אחד לא חוזר.']],
  ['analytics',
    ['Busy hours for @', 'Turns the sales of @ into a map of the week’s busy and quiet hours.', 'There are too many hands on Tuesday and too few on Friday.'],
    ['שעות עומס ל@', 'מפה של שעות העומס והשקט בשבוע, לפי המכירות של @.', 'ביום שלישי יש יותר מדי עובדים, ובשישי חסרים.']],
];

const trades: Both[] = [
  { en: 'bakeries', he: 'מאפיות' },
  { en: 'hair salons', he: 'מספרות' },
  { en: 'garden centers', he: 'משתלות' },
  { en: 'repair shops', he: 'מוסכים' },
  { en: 'dental clinics', he: 'מרפאות שיניים' },
  { en: 'cafés', he: 'בתי קפה' },
  { en: 'florists', he: 'חנויות פרחים' },
  { en: 'print shops', he: 'בתי דפוס' },
];

const earnings: Both[] = [
  { en: '$29 a month for each location.', he: '29 דולר לחודש לכל סניף.' },
  {
    en: 'Free to start, then $4 a month for each user.',
    he: 'מתחילים בחינם, ואחר כך 4 דולר לחודש לכל משתמש.',
  },
  { en: 'A one-time setup fee and a yearly plan.', he: 'דמי הקמה חד־פעמיים ומנוי שנתי.' },
];

const tags: Both[] = [
  { en: 'Small business', he: 'עסקים קטנים' },
  { en: 'Mobile first', he: 'מותאם לנייד' },
  { en: 'Quick to build', he: 'בנייה מהירה' },
];

/** An idea has its title in both languages, and its texts in the requested one. */
type Idea = (language: Language) => ReturnType<typeof written>;

export const libraryIdea = (at: number): Idea => {
  const round = Math.floor(at / kinds.length);
  const { en, he } = trades[(at + round) % trades.length]!;
  const volume = Math.floor(round / trades.length);
  const mark = volume ? ` (${volume + 1})` : '';
  return (language) => written(`idea-${at + 1}`, at, { en: en + mark, he: he + mark }, language);
};

/** Writes idea number `at` for what the owner typed. */
export const ideaFor = (id: string, at: number, direction: string, language: Language) =>
  written(id, at, { en: direction, he: direction }, language);

function written(id: string, at: number, whom: Both, language: Language) {
  const [category, en, he] = kinds[at % kinds.length]!;
  const fill = (text: string, of: Language) => text.replace('@', () => whom[of]);
  const [title, idea, problem] = { en, he }[language].map((text) => fill(text, language));
  return {
    id,
    title: fill(he[0], 'he'),
    title_en: fill(en[0], 'en'),
    category,
    idea,
    problem,
    monetization: earnings[at % earnings.length]![language],
    tags: tags.slice(at % 3).map((tag) => tag[language]),
    prompt: {
      en: `${title}, with sign-in, a simple admin area and a layout that works on phones.`,
      he: `${title}, עם התחברות, אזור ניהול פשוט ועיצוב שמתאים לנייד.`,
    }[language],
  };
}
