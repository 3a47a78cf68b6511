/** A code as phones and messages write it, "123 456", is the code without its blanks. */
export const typedCode = (text: string) => (/^[\d\s]+$/.test(text) ? text.replace(/\s/g, '') : text.trim());
