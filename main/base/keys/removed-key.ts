/** Stands in what an agent reads from an app wherever the app's key was. */
export const REMOVED_KEY = '[key removed by Tesselwick]'

/** The mark as it is, or as part of an address or a form. */
const WRITTEN = /(?:\[|%5b)key(?: |\+|%20)removed(?: |\+|%20)by(?: |\+|%20)Tesselwick(?:\]|%5d)/i

/** Whether a text has the mark in it. An agent can take it for the text itself, and save it in place of what stood there. */
export const holdsRemovedKey = (text: string): boolean => WRITTEN.test(text)
