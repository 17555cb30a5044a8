import { link } from './live-link.ts'

/** The files of this computer that the main process handed to the page under a key; none while they are on their way. */
export const filesAtHand = (key: number): readonly File[] => (link.atHand?.key === key ? link.atHand.files : [])
