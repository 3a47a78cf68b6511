/** Removes the spaces from a code of digits, such as "123 456". Any other code only loses those around it. */
export const typedCode = (text: string) => (/^[\d\s]+$/.test(text) ? text.replace(/\s/g, '') : text.trim());
