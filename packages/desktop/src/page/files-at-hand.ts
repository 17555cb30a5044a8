import { link } from './live-link.ts'

/** Returns the files that the main process handed to the page under a key. Empty until they have arrived. */
export const filesAtHand = (key: number): readonly File[] => (link.atHand?.key === key ? link.atHand.files : [])
