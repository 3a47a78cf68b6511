/** A typed code without spaces, as in "123 456". */
export const typedCode = (text: string) => (/^[\d\s]+$/.test(text) ? text.replace(/\s/g, '') : text.trim());
