import { closeHistory } from '@milkdown/kit/prose/history'
import { undoInputRule, type InputRule } from '@milkdown/kit/prose/inputrules'
import { Plugin, TextSelection, type EditorState, type Transaction } from '@milkdown/kit/prose/state'
import type { EditorView } from '@milkdown/kit/prose/view'

/** What the library keeps in a rule, and hides in its types. */
type Rule = {
  match: RegExp
  handler: (state: EditorState, match: RegExpMatchArray, from: number, to: number, text: string) => Transaction | null
}
/** The last change, if a rule made it. The library's `undoInputRule` reads it. */
type Formatted = { transform: Transaction; from: number; to: number; text: string }

/** Rules see at most this much of the text before the caret. */
const LONGEST_MATCH = 500

/**
 * Formats what is typed, by rules. The typed letters go into the text first, and the formatting is a step of its own. So undo, or Backspace
 * right after it, takes the formatting back and leaves every letter.
 */
export function typedFormatting(given: readonly InputRule[]): Plugin {
  const rules = given as unknown as readonly Rule[]
  const plugin: Plugin<Formatted | null> = new Plugin<Formatted | null>({
    isInputRules: true,
    state: {
      init: () => null,
      apply: (tr, before) => (tr.getMeta(plugin) as Formatted | undefined) ?? (tr.selectionSet || tr.docChanged ? null : before),
    },
    props: {
      handleTextInput(view, from, _to, text, insertion) {
        if (view.composing || !rules.some(({ match }) => match.test(textBefore(view.state, from) + text))) return false
        view.dispatch(insertion())
        format(view)
        return true
      },
      handleDOMEvents: { compositionend: (view) => void setTimeout(() => view.isDestroyed || view.composing || format(view)) },
      handleKeyDown(view, { key }) {
        if (key === 'Backspace') return undoInputRule(view.state, view.dispatch)
        // A rule for a whole line takes up the break that ends it.
        return key === 'Enter' && !view.composing && format(view, '\n')?.match.source.startsWith('^') === true
      },
    },
  })

  /** Applies the first rule that fits the text before the caret, followed by a line's end that isn't in the text. */
  function format(view: EditorView, end = ''): Rule | undefined {
    const { selection } = view.state
    if (!(selection instanceof TextSelection) || !selection.empty || selection.$from.parent.type.spec.code) return undefined
    const { from } = selection
    const text = textBefore(view.state, from) + end
    for (const rule of rules) {
      const match = rule.match.exec(text)
      const tr = match?.[0] && rule.handler(view.state, match, from - (match[0].length - end.length), from, end)
      if (!tr) continue
      view.dispatch(closeHistory(tr.setMeta(plugin, { transform: tr, from, to: from, text: '' } satisfies Formatted)))
      view.dispatch(closeHistory(view.state.tr))
      return rule
    }
    return undefined
  }
  return plugin
}

function textBefore({ doc }: EditorState, pos: number): string {
  const { parent, parentOffset } = doc.resolve(pos)
  return parent.type.spec.code ? '' : parent.textBetween(Math.max(0, parentOffset - LONGEST_MATCH), parentOffset, undefined, '\uFFFC')
}
