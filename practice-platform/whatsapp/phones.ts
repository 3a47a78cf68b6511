// The phone numbers that owners have given for WhatsApp.

/** The key is the owner's id. */
export type Phones = Map<string, { phone: string; verified: boolean; proven?: number }>;

export const phonesAtStart = (): Phones => new Map();
