/**
 * What windows can't draw yet. It is offered nowhere: no place, menu row, chord, link or search result leads to it, and files and pages
 * open in the computer's own programs instead. A capability that comes to stand takes its line out: the compiler then names every
 * place that still asks for it. This file goes with the last line.
 */
const PARTS_TO_COME = ['debugPages'] as const
export type ShownPart = (typeof PARTS_TO_COME)[number]
export type ShownParts = Readonly<Record<ShownPart, boolean>>

export const SHOWN_PARTS = Object.fromEntries(PARTS_TO_COME.map((part) => [part, false])) as ShownParts
