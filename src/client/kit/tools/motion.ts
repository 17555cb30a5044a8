import type { Transition } from 'motion/react'

/**
 * How blocks of the interface appear and disappear. The card of a person's first task uses the same animation, since such a block replaces
 * it.
 */
export const BLOCK_OPEN = { duration: 0.35, ease: [0.25, 0.1, 0.25, 1] } satisfies Transition

/** For everything in a transcript that opens or closes with a turn's fold, and for what moves next to it. */
export const FOLD_TRANSITION = { duration: 0.3, ease: [0.5, 0, 0.2, 1] } satisfies Transition
export const FOLD_MS = FOLD_TRANSITION.duration * 1000

/** For the inbox column and a chat's tabs, as they slide in and out. */
export const RAIL_SLIDE_TRANSITION = { duration: 0.3, ease: [0.2, 0.8, 0.2, 1] } satisfies Transition
/** The same transition for elements that the browser animates. */
export const RAIL_SLIDE = '300ms cubic-bezier(0.2, 0.8, 0.2, 1)'
export const RAIL_FADE = '150ms ease-out'
