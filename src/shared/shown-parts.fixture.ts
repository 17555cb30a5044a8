import { SHOWN_PARTS, type ShownParts } from './shown-parts.ts'

/** For tests of what a part brings, whether or not this build has it. */
export const EVERY_PART = Object.fromEntries(Object.keys(SHOWN_PARTS).map((part) => [part, true])) as ShownParts
