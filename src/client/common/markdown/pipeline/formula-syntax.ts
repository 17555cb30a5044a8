import remarkMath from 'remark-math'
import type { PluggableList, Processor } from 'unified'
import { addSyntax, isLineEnd, spaces, type State, type Tokenize } from './plain-formulas.ts'

const [DOLLAR, BRACE, CLOSING_BRACE] = ['$', '{', '}'].map((sign) => sign.charCodeAt(0))

/** A formula block with a label for references: `$$ … $$ {#eq:one}`. Its node has the label in `label`. */
export function labelledFormulas(this: Processor): void {
  addSyntax(this, { flow: { [DOLLAR]: { name: 'labelledFormula', concrete: true, tokenize: readLabelledFormula } } })
  const data = this.data() as { fromMarkdownExtensions?: object[] }
  const exit = {
    formulaLabel(this: { stack: { type: string; label?: string }[]; sliceSerialize(token: object): string }, token: object) {
      const formula = this.stack.findLast(({ type }) => type === 'math')
      if (formula) formula.label = this.sliceSerialize(token)
    },
  }
  data.fromMarkdownExtensions = [...(data.fromMarkdownExtensions ?? []), { exit }]
}

const readLabelledFormula: Tokenize = function (effects, ok, nok) {
  let size = 0
  let isFirstLine = true
  const open: State = (code) => {
    if (code === DOLLAR) {
      effects.consume(code)
      size++
      return open
    }
    if (size < 2) return nok(code)
    effects.exit('mathFlowFenceSequence')
    effects.exit('mathFlowFence')
    return line(code)
  }
  const line: State = (code) => {
    if (code === null) return nok(code)
    if (isLineEnd(code)) {
      isFirstLine = false
      return effects.attempt(nextLine, line, nok)(code)
    }
    if (code === DOLLAR) return effects.attempt(labelledEnd(size), end, text)(code)
    return text(code)
  }
  const text: State = (code) => {
    // Such a line is text, and the next one may be anything.
    if (code === DOLLAR && isFirstLine) return nok(code)
    effects.enter('mathFlowValue')
    effects.consume(code)
    return code === DOLLAR ? dollars : value
  }
  // A formula with other dollars in it ends there, if at all.
  const dollars: State = (code) => (code === DOLLAR ? nok(code) : value(code))
  const value: State = (code) => {
    if (code !== null && code !== DOLLAR && !isLineEnd(code)) {
      effects.consume(code)
      return value
    }
    effects.exit('mathFlowValue')
    return line(code)
  }
  const end: State = (code) => {
    effects.exit('mathFlow')
    return ok(code)
  }
  return (code) => {
    // A paragraph ends here anyway, as above any formula block.
    if (this.interrupt) return nok(code)
    effects.enter('mathFlow')
    effects.enter('mathFlowFence')
    effects.enter('mathFlowFenceSequence')
    return open(code)
  }
}

/** The end of a line, if the next one still belongs to the same list item or quote. */
const nextLine = {
  partial: true,
  tokenize: function (effects, ok, nok) {
    return (code) => {
      effects.enter('lineEnding')
      effects.consume(code)
      effects.exit('lineEnding')
      return (next) => (this.parser.lazy[this.now().line] ? nok(next) : ok(next))
    }
  } satisfies Tokenize as Tokenize,
}

/** The closing dollars, a label in braces, and nothing more in the line. */
const labelledEnd = (size: number) => ({
  partial: true,
  tokenize: ((effects, ok, nok) => {
    let found = 0
    const dollars: State = (code) => {
      if (code === DOLLAR) {
        effects.consume(code)
        found++
        return dollars
      }
      if (found !== size) return nok(code)
      effects.exit('mathFlowFenceSequence')
      return spaces(effects, 'whitespace', begin)(code)
    }
    const begin: State = (code) => {
      if (code !== BRACE) return nok(code)
      effects.enter('formulaLabel')
      return label(code)
    }
    const label: State = (code) => {
      if (code === null || isLineEnd(code)) return nok(code)
      effects.consume(code)
      if (code !== CLOSING_BRACE) return label
      effects.exit('formulaLabel')
      return spaces(effects, 'whitespace', after)
    }
    const after: State = (code) => {
      if (code !== null && !isLineEnd(code)) return nok(code)
      effects.exit('mathFlowFence')
      return ok(code)
    }
    return (code) => {
      effects.enter('mathFlowFence')
      effects.enter('mathFlowFenceSequence')
      return dollars(code)
    }
  }) satisfies Tokenize as Tokenize,
})

/** Formulas need double dollars, because a single dollar usually means money. */
export const DOUBLE_DOLLARS = { singleDollarTextMath: false }

export const FORMULA_SYNTAX = [[remarkMath, DOUBLE_DOLLARS], labelledFormulas] satisfies PluggableList
