// The address and the mailbox of the hosted platform that the app is built for.

export const BUILT_IN_PLATFORM = 'https://platform.zevovozo.example';
export const SUPPORT_MAILBOX = 'support@zevovozo.example';
