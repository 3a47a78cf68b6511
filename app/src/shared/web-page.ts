/**
 * Whether a text is a web page. The sign-in page of a hotel's network or a proxy's notice often comes with the status of a
 * success; taken for the platform's word, a message would count as sent, or a form as saved, that never arrived.
 */
export const isWebPage = (text: string) => /^\s*<(!doctype|html)\b/i.test(text);
