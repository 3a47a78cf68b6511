import { quoted, type Script } from './script.ts';

/** Answers at once, in the language of the message. */
export const fewSentences: Script = async function* ({ message }) {
  yield {
    say: /\p{Script=Hebrew}/u.test(message)
      ? `ההודעה שהתקבלה: ${quoted(message)}. זו סביבת תרגול, ולכן שום דבר לא השתנה בעסק. אפשר להמשיך לכתוב כאן.`
      : `You wrote: ${quoted(message)}. I’m a practice agent, so nothing in your business has changed. Message me anytime.`,
  };
};
