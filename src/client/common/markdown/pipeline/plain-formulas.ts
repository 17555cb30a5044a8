/*
 * Lets formulas such as "$a_b$" pass through the Markdown parser as plain text, and exports a
 * regular expression for finding them in strings. `plainFormulas` registers a construct at "$";
 * micromark feeds it one code at a time, and each state returns the next. A refused attempt is
 * rewound, so its dollar becomes ordinary text. The expression is sticky and keeps `lastIndex`
 * between calls, so set that before each use.
 */
import type { Processor } from 'unified'

/**
 * A formula between single dollars, which is shown as it is written. No space follows the first dollar or precedes the last, and no digit
 * follows the last: "$5 for two and $6" is money. So is what has bold words in it, as "$5 for **two** (US$)".
 */
export const FORMULA_IN_TEXT = /\$(?![\s$])(?:\\[^]|\*(?!\*)|[^\\$*])*(?<!\s)\$(?![\d$])/y

/**
 * micromark passes line endings as -5 to -3, a tab as -2, the virtual spaces that fill it as -1,
 * and the end of input as null.
 */
type Code = number | null
export type State = (code: Code) => State | undefined
interface Effects {
  enter(type: string): void
  exit(type: string): void
  consume(code: Code): void
  attempt(construct: object, ok: State, nok: State): State
}
interface Context {
  events: [string, { type: string }][]
  interrupt?: boolean
  now(): { line: number }
  parser: { lazy: Record<number, boolean> }
}
export type Tokenize = (this: Context, effects: Effects, ok: State, nok: State) => State

const [DOLLAR, BACKSLASH, STAR] = ['$', '\\', '*'].map((sign) => sign.charCodeAt(0))
export const isLineEnd = (code: Code) => code !== null && code < -2
const isSpace = (code: Code) => code === 32 || code === -1 || code === -2
const isBlank = (code: Code) => isSpace(code) || isLineEnd(code)
const isDigit = (code: Code) => code !== null && code >= 48 && code <= 57

export const spaces =
  (effects: Effects, type: string, next: State): State =>
  (code) => {
    const more: State = (space) => {
      if (isSpace(space)) {
        effects.consume(space)
        return more
      }
      effects.exit(type)
      return next(space)
    }
    if (!isSpace(code)) return next(code)
    effects.enter(type)
    return more(code)
  }

/** Reads formulas between single dollars without Markdown, so that the text has exactly the letters of the source. */
export function plainFormulas(this: Processor): void {
  addSyntax(this, { text: { [DOLLAR]: { name: 'plainFormula', previous: isNewDollar, tokenize: readPlainFormula } } })
}

/**
 * In "$$x$" the second dollar can't open a formula, but in "\$$x$" it can, because the first is an
 * escaped character.
 */
function isNewDollar(this: Context, before: Code): boolean {
  return before !== DOLLAR || this.events.at(-1)?.[1].type === 'characterEscape'
}

const readPlainFormula: Tokenize = function (effects, ok, nok) {
  let isAfterBlank = false
  const take = (code: Code, next: State): State => {
    effects.consume(code)
    isAfterBlank = isBlank(code)
    return next
  }
  const first: State = (code) => (code === DOLLAR || isBlank(code) ? nok(code) : inside(code))
  const inside: State = (code) => {
    // In "$a $b$" the second dollar follows a space, which ends this attempt; it can then open
    // "$b$" itself.
    if (code === null || (code === DOLLAR && isAfterBlank)) return nok(code)
    if (isLineEnd(code)) {
      // A line ending needs a token of its own. The indentation after it bypasses `take`, so
      // `isAfterBlank` stays true and a dollar that starts the next line can't close the formula.
      effects.exit('data')
      effects.enter('lineEnding')
      take(code, inside)
      effects.exit('lineEnding')
      return spaces(effects, 'linePrefix', lineStart)
    }
    return take(code, code === DOLLAR ? last : code === BACKSLASH ? escaped : code === STAR ? afterStar : inside)
  }
  const afterStar: State = (code) => (code === STAR ? nok(code) : inside(code))
  // Takes the character after a backslash unseen, so "$a\$b$" ends at the last dollar.
  const escaped: State = (code) => (code === null || isLineEnd(code) ? inside(code) : take(code, inside))
  const lineStart: State = (code) => {
    effects.enter('data')
    return inside(code)
  }
  const last: State = (code) => {
    if (code === DOLLAR || isDigit(code)) return nok(code)
    effects.exit('data')
    return ok(code)
  }
  return (code) => {
    effects.enter('data')
    return take(code, first)
  }
}

export function addSyntax(processor: Processor, syntax: object): void {
  const data = processor.data() as { micromarkExtensions?: object[] }
  data.micromarkExtensions = [...(data.micromarkExtensions ?? []), syntax]
}
