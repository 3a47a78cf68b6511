// Two weeks of the bakery's email.
import { timeIn } from '../server/routes.ts';
import { received, sent, type Mail } from './envelopes.ts';

const maya = { agent_id: 'agent-maya', agent_name: 'Maya' };
const noa = { agent_id: 'agent-noa', agent_name: 'נועה' };
const ben = { agent_id: 'agent-ben', agent_name: 'Ben' };
/** An agent that the business's list of agents leaves out, so the app knows his name only from his mail. */
const leo = { agent_id: 'agent-leo', agent_name: 'Leo' };

/** In each row: the receiving agent, the sender's name and mailbox, subject, text, and the agent's answer, if any. */
// prettier-ignore
const everyday = [
  [noa, 'מיכל לוי', 'michal', 'עוגת יום הולדת ליום שישי', 'אפשר להזמין עוגת שוקולד ל־12 סועדים?', 'בשמחה! העוגה תחכה לך ביום שישי מהשעה 9:00.'],
  [ben, 'City Water', 'billing', 'Your March statement', 'Your statement is ready. The total of 184.20 will be charged on the 10th.'],
  [maya, 'Hotel Marina', 'kitchen', 'Breakfast rolls from next week', 'Could you raise our order to 120 rolls a day, starting Monday?', 'Yes, 120 a day from Monday, delivered by 6:00.'],
  [noa, 'Sam Okafor', 'sam', 'Gluten-free bread', 'Do you bake anything gluten-free?', 'We bake a buckwheat loaf on Tuesdays and Fridays.'],
  [ben, 'Green Valley Dairy', 'orders', 'Butter prices from the first', 'Butter goes up by 4% on the first. Cream and milk stay the same.', 'Thanks. Could you hold the old price if we order 40 kg a week?'],
  [noa, 'דניאל אברהם', 'daniel', 'תודה על המגשים', 'המגשים היו מצוינים, וכולם שאלו מאיפה הם.', 'תודה רבה, שמחנו לשמוע!'],
  [maya, 'Oven Doctor', 'service', 'Repair visit confirmed', 'Our technician will come on Thursday between 14:00 and 16:00.'],
  [ben, 'משרד רו״ח שפירא', 'office', 'חסרות שתי קבלות', 'לסגירת החודש חסרות הקבלות על הגז ועל האריזות.', 'שתי הקבלות נשלחו הבוקר.'],
  [maya, 'Olive Street School', 'parents', 'Spring fair', 'Would you like a stall at our spring fair?', 'We’d love to. Please save us a table near the entrance.'],
  [noa, 'Priya Nair', 'priya', 'Left my umbrella', 'I think I left a green umbrella by the window yesterday.', 'It’s behind the counter, waiting for you.'],
  [ben, 'Paper & Box', 'shipping', 'Order 7731 has shipped', 'Your 500 cake boxes should arrive on Wednesday.'],
  [maya, 'Farmers’ Market', 'stalls', 'New opening hours', 'From next month the market opens at 7:30.'],
  [noa, 'רונית ברק', 'ronit', 'אלרגיה לאגוזים', 'האם יש אגוזים בעוגיות החמאה?', 'אין בהן אגוזים, אבל הן נאפות באותו התנור.'],
  [ben, 'Café Luna', 'accounts', 'Payment for invoice 1187', 'We paid invoice 1187 today. Sorry for the delay.', 'Received, thank you.'],
  [maya, 'Jonas Weber', 'jonas', 'Weekend job', 'I’m a culinary student looking for weekend shifts.', 'Come by on Sunday at 11:00 and meet the team.'],
  [noa, 'Grace Kim', 'grace', 'Wedding cake tasting', 'Can we book a tasting for two next month?', 'Of course. Does the 12th at 16:00 work for you?'],
  [ben, 'Harbor Bank', 'statements', 'Monthly statement', 'Your monthly statement is available in online banking.'],
  [maya, 'Health Department', 'inspections', 'Inspection passed', 'Your kitchen passed its yearly inspection.'],
  [noa, 'אורי גל', 'uri', 'כרטיס מתנה', 'עד מתי תקף כרטיס המתנה שקיבלתי?', 'הכרטיס תקף לחמש שנים.'],
  [ben, 'Bright Power', 'meters', 'Meter reading received', 'Thanks for your reading. Nothing else is needed.'],
] as const;

/** Newest first. The newsletter contains a picture at `address`, where a request for it would be noticed. */
export function bakeryMail(address: string): Mail[] {
  const special: Mail[] = [
    {
      id: 'mail-question',
      ...received(noa, 'יואב כהן', 'yoav@customers.example'),
      subject: 'שעות פתיחה בחג',
      text_body: 'שלום,\n\nעד איזו שעה פתוח בערב החג?\n\nתודה,\nיואב',
    },
    {
      id: 'mail-newsletter',
      ...received(maya, 'Stone Mill Flour', 'news@stonemill.example'),
      subject: 'The new harvest is in',
      html_body: `<html><head><style>h1 { color: brown }</style></head><body>
        <img src="${address}/practice/files/opened.png"><h1>The new harvest is in</h1>
        <p>Our <b>rye</b> &amp; spelt are
           milled this week.<br>Order by Friday.</p><script>track()</script>
        <table><tr><td>Rye, 25 kg</td><td>31.00</td></tr><tr><td>Spelt, 25 kg</td><td>44.50</td></tr></table>`,
    },
    {
      id: 'mail-code',
      ...received(ben, 'Harbor Bank', 'security@harborbank.example'),
      subject: 'Your sign-in code',
      content_redacted: true,
      safe_body: 'Your sign-in code is [hidden]. It expires in 10 minutes.',
      text_body: 'Your sign-in code is 481516. It expires in 10 minutes.',
    },
    {
      id: 'mail-invoice',
      ...received(ben, 'Northside Supplies', 'accounts@northside.example'),
      is_read: true,
      subject: 'Invoice 2041',
      text_body:
        'Hello,\n\nLast month’s invoice is attached. It’s due in 14 days.\n\nBest regards,\nNorthside Supplies',
      attachments: [{ filename: 'Invoice 2041.pdf' }, { name: 'Delivery notes.xlsx' }, {}],
    },
    {
      id: 'mail-bare',
      ...received(noa, '', 'k.larsen@customers.example'),
      text_body: 'Are you open on Sunday?',
    },
    {
      id: 'mail-catering',
      ...received(leo, 'Atlas Architects', 'office@atlas.example'),
      subject: 'Lunch for 30',
      text_body: 'Could you cater a lunch for 30 people on the 18th?',
    },
    {
      id: 'mail-offer',
      ...sent(maya, 'Eva Stern <eva@customers.example>'),
      subject: 'Our offer for Saturday',
      text_body: 'Dear Ms. Stern,\n\nThanks for getting in touch. We can do Saturday for a total of 240.',
    },
  ];
  const usual = everyday.flatMap(([agent, name, box, subject, text_body, answer], index): Mail[] => {
    const from = `${box}@mail.example`;
    const id = `mail-${index}`;
    const mail = {
      id,
      ...received(agent, name, from),
      subject,
      text_body,
      is_read: true,
      is_archived: index > 16,
    };
    if (!answer) return [mail];
    return [{ id: `${id}-answer`, ...sent(agent, from), subject: `Re: ${subject}`, text_body: answer }, mail];
  });
  return [...special, ...usual].map((mail, index) => ({ ...mail, occurred_at: timeIn(-1 - index ** 1.55) }));
}
