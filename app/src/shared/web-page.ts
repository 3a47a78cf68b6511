/**
 * Whether a text is a web page. A hotel's network may answer a request with its own page and the status 200, and a
 * message that never arrived would count as sent.
 */
export const isWebPage = (text: string) => /^\s*<(!doctype|html)\b/i.test(text);
