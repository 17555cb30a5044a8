import remend from 'remend'

/**
 * Closes markup left open at the end of a text that is still arriving. The existing text isn't changed, so nothing jumps when the text is
 * complete.
 */
const mended = (source: string): string => remend(source, { comparisonOperators: false, singleTilde: false, linkMode: 'text-only' })

export const arrivingStage = { mended }
