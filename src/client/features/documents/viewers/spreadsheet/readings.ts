const READING = /<rPh\b[^<>]*>\s*(?:<t\b[^<>]*>(?:[^<]*<\/t>)?\s*)?<\/rPh>/g

/** Japanese workbooks tell how words are pronounced. The viewer's component would write that behind the words. */
export const withoutReadings = (texts: string): string => texts.replaceAll(READING, '')
