/** What a small window adds around its page. It is read from the width, which stands still while the height changes. */
export const windowBorder = () => Math.max(0, outerWidth - innerWidth);
