/** Puts a text on one line and removes halves of characters, such as a part of an emoji, which no file can hold. */
export const oneLine = (text: string): string => text.toWellFormed().replace(/\s+/g, ' ').trim()
