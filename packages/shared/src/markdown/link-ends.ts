/**
 * The signs at which an address in a text ends, as part of a character class. Chinese and Japanese have no blank after them, and closing
 * quotation marks follow an address directly. An apostrophe may be part of it.
 */
export const LINK_ENDS = String.raw`\u2018\u201a-\u201f\u2039\u203a\u00ab\u00bb\u2026\u3001\u3002\u3008-\u3011\uff01\uff08\uff09\uff0c\uff1a\uff1b\uff1f\u060c\u061b\u061f`
