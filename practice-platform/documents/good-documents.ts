// Documents that an agent of the practice bakery might have written.
import { chartPicture } from './chart-picture.ts';
import { numbers, slide, word, workbook, zip } from './office-files.ts';

const sales = [
  ['Bread', 'Sold', 'Income'],
  ['Sourdough', '412', '9,880'],
  ['Challah', '265', '5,300'],
  ['Rye & caraway', '148', '3,850'],
];

const hebrewPrices = [
  ['מוצר', 'כמות', 'מחיר'],
  ['חלה מתוקה', '40', '720'],
  ['לחם מחמצת', '25', '600'],
];

export const goodDocuments = {
  'Weekly report.docx': () =>
    word.file(
      [
        word.paragraph('The week at the bakery', 'Title'),
        word.runs(
          word.run('It was the '),
          word.run('best week since March', '<w:b/>'),
          word.run(': rye sold out twice, and 67 orders came through '),
          word.run('the order page', '<w:i/>'),
          word.run('.'),
        ),
        word.paragraph('What sold', 'Heading2'),
        word.table(sales),
        word.runs(word.picture('days.png')),
        word.paragraph('Next week', 'Heading3'),
        word.paragraph('Ask the mill whether the larger sacks can come on Thursdays.', 'ListParagraph'),
        word.paragraph('Send the two open invoices.', 'ListParagraph'),
      ],
      { 'days.png': chartPicture() },
    ),

  'הצעת מחיר.docx': () =>
    word.file([
      word.paragraph('הצעת מחיר לאירוע', '1'),
      word.paragraph('תודה על הפנייה. המחירים כוללים משלוח עד השעה 08:00.'),
      word.table(hebrewPrices),
      word.paragraph('ההצעה בתוקף 30 יום.', 'ListParagraph'),
      word.paragraph('This line is all in English.'),
    ]),

  'Orders.xlsx': () =>
    workbook.file({
      Sales: workbook.rows(sales),
      מחירים: workbook.rows(hebrewPrices),
      Orders: workbook.rows([
        ['Order', 'Date', 'Customer', ...numbers(8).map((week) => `Week ${week}`)],
        ...numbers(500).map((order) => [
          1000 + order,
          new Date(Date.UTC(2026, 0, order)),
          `Customer ${order}`,
          ...numbers(8).map((week) => (order * week * 7) % 40),
        ]),
      ]),
    }),

  'Spring plan.pptx': () =>
    slide.file(
      [
        slide.shape('ctrTitle', 'The plan for spring') + slide.shape('body', 'Three breads, one new oven'),
        slide.shape('title', 'What sells') + slide.table(sales),
        slide.shape('title', 'Day by day') + slide.picture('days.png'),
        slide.shape('title', 'מה הלאה') + slide.shape('body', 'תנור חדש באפריל', 'משלוחים גם בימי שישי'),
        ...numbers(8).map(
          (week) => slide.shape('title', `Week ${week}`) + slide.shape('body', 'Bake, taste.'),
        ),
      ],
      { 'days.png': chartPicture() },
    ),

  'Customers.csv': () =>
    'Name,Town,Note\r\nDana Levi,Haifa,"Rye, sliced"\r\nנועה כהן,חיפה,"Says ""thanks"""\r\n',
  'Invoices.csv': () => Buffer.from('Kunde;Betrag\r\nMüller, Jörg;1.240,50\r\n', 'latin1'),
  'Tab-separated.csv': () => sales.map((row) => row.join('\t')).join('\n'),
  'Opening hours.txt': () => 'Opening hours\n\nSunday to Thursday   7:00-19:00\nבימי שישי סוגרים בשתיים.\n',
  'Recipe.md': () =>
    '# Challah\n\nThis makes **two** loaves, enough for a Friday evening with guests:\n\n- 1 kg of flour\n- 2 eggs\n\n| Step | Minutes |\n|---|---|\n| Rise | 90 |\n\nאופים בחום בינוני עד שהחלה זהובה.\n',

  // the app has no view for these
  'Photos.zip': () => zip({ 'days.png': chartPicture() }),
  'Old letter.doc': () => Buffer.from('d0cf11e0a1b11ae1'.padEnd(1024, '0'), 'hex'),
};
