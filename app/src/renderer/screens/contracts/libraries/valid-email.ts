/** Accepts one "@" with a dot somewhere after it. Blanks around the address are ignored. */
export const validEmail = (text: string) => /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(text.trim());
