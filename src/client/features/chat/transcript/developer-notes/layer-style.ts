/*
 * Builds the style sheet that places stacks beside the message column, picks the lines that fit,
 * and attaches the card to the open line. The choice needs no script: each stack with
 * `data-has-room` is a size container, and generated rules compare its height with the `data-fits`
 * and `data-count-at` of its lines.
 */
import { MOST_LINES } from './lines.tsx'

/** In pixels. */
const LINE_HEIGHT = 18

const room = (lines: number) => `${lines * LINE_HEIGHT}px`
const upTo = (most: number) => Array.from({ length: most }, (_, at) => at + 1)

/** Shows a count only at the height that it was made for. The count for the most lines also covers every greater height. */
function countRule(at: number): string {
  // For 2 lines this gives 36px up to but not including 54px, so two counts never show together.
  // The count for 1 line has no lower limit and shows even in less than 18px.
  const heights = [at > 1 && `(height >= ${room(at)})`, at < MOST_LINES && `(height < ${room(at + 1)})`]
  return `@container dn-stack ${heights.filter((height) => height !== false).join(' and ')} { [data-dn="line"][data-count-at="${at}"] { display: grid } }`
}

const noteRule = (fits: number) =>
  `@container dn-stack (height >= ${room(fits)}) { [data-dn="line"][data-note][data-fits="${fits}"] { display: grid } }`

/**
 * The rule with `display: none` must follow the base rule for lines, since `:where` leaves both
 * with equal specificity. The container rules are more specific and win over it.
 */
export const LAYER_STYLE = `
[data-slot="message-scroller-content"] { anchor-name: --dn-column }
[data-dn="stack"] { position: absolute; width: 20px; pointer-events: none; user-select: none }
[data-dn="stack"][data-side="left"] { right: calc(anchor(--dn-column left) + 3px) }
[data-dn="stack"][data-side="right"] { left: calc(anchor(--dn-column right) + 3px) }
[data-dn="stack"][data-has-room] { container: dn-stack / size }
[data-dn="line"] {
  display: grid; place-items: center; box-sizing: border-box; width: 20px; height: ${LINE_HEIGHT}px; border-radius: 4px;
  color: var(--developer); font-size: var(--type-2xs); line-height: 1; pointer-events: auto
}
[data-dn="line"] > * { pointer-events: none }
[data-dn="line"]:is(:hover, [data-open]) { background: var(--developer-soft) }
[data-dn="line"][data-error] { color: var(--destructive-ink) }
[data-dn="line"][data-open] { anchor-name: --dn-card-line }
:where([data-has-room]) > [data-dn="line"]:where(:not([data-note][data-fits="1"])) { display: none }
${upTo(MOST_LINES).slice(1).map(noteRule).join('\n')}
${upTo(MOST_LINES).map(countRule).join('\n')}
[data-dn="card"] { position-anchor: --dn-card-line; position-visibility: always }
[data-dn="card"][data-side="left"] {
  position-area: left span-bottom; position-try-fallbacks: right span-bottom, left span-top, right span-top
}
[data-dn="card"][data-side="right"] {
  position-area: right span-bottom; position-try-fallbacks: left span-bottom, right span-top, left span-top
}
`
