/** Removes the spaces from a typed code, such as "123 456". */
export const typedCode = (text: string) => (/^[\d\s]+$/.test(text) ? text.replace(/\s/g, '') : text.trim());
