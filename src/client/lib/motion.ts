import type { Transition } from 'motion/react'

/** How blocks of the interface arrive and leave. The card of a person's first task moves alike, since such a block takes its place. */
export const BLOCK_OPEN = { duration: 0.35, ease: [0.25, 0.1, 0.25, 1] } satisfies Transition

/** Everything in a transcript that opens or closes with a turn's fold, and what moves beside it. */
export const FOLD_TRANSITION = { duration: 0.3, ease: [0.5, 0, 0.2, 1] } satisfies Transition
export const FOLD_MS = FOLD_TRANSITION.duration * 1000

/** The inbox column and a chat's tabs, as they slide in and out of the row. */
export const RAIL_SLIDE_TRANSITION = { duration: 0.3, ease: [0.2, 0.8, 0.2, 1] } satisfies Transition
/** The same for elements that the browser moves by itself. */
export const RAIL_SLIDE = '300ms cubic-bezier(0.2, 0.8, 0.2, 1)'
export const RAIL_FADE = '150ms ease-out'
