import { Fragment, Slice, type Node } from '@milkdown/kit/prose/model'
import { EditorState, Plugin, PluginKey, Selection, type Transaction } from '@milkdown/kit/prose/state'
import { Decoration, DecorationSet } from '@milkdown/kit/prose/view'
import { promptDocFromText, promptTextFromDoc } from './prompt-text.ts'
import { isDictated, promptSchema, textNodes } from './schema.ts'

/** The words of a current dictation: those that are final, and those that the speech service may still revise. */
export type DictationText = { settled: string; interim: string }
type Landing = { dictating: boolean; words?: DictationText }

/** The key of the transaction meta that sets the state of dictation. */
export const dictationKey = new PluginKey<Landing>('dictation')

/** Shows where dictated words will go, and the words heard so far. */
export const dictationPlugin = new Plugin<Landing>({
  key: dictationKey,
  state: {
    init: () => ({ dictating: false }),
    apply: (transaction, landing) => (transaction.getMeta(dictationKey) as Landing | undefined) ?? landing,
  },
  props: {
    decorations(state) {
      const landing = dictationKey.getState(state)
      if (!landing?.dictating) return null
      const lead = dictationLead(state.doc)
      const words = landing.words && (landing.words.settled || landing.words.interim) ? landing.words : undefined
      const key = `dictation-landing:${lead}${words ? `${words.settled}|${words.interim}` : ''}`
      const options = { side: 1, ignoreSelection: true, key }
      return DecorationSet.create(state.doc, [Decoration.widget(state.doc.content.size - 1, () => landingElement(lead, words), options)])
    },
  },
})

/**
 * Returns a transaction that adds dictated words and moves nothing else. They replace the last dictated words that are the same as
 * `instead`. Without these, they go to the end.
 */
export function appendDictated(state: EditorState, words: string, instead?: string): Transaction {
  const [first, ...rest] = words.trim().split('\n')
  const marks = [promptSchema.mark('dictated')]
  const transaction = state.tr
  let replaced: number | undefined
  state.doc.descendants((node, at) => {
    if (instead && isDictated(node) && node.text === instead) replaced = at
  })
  if (instead && replaced !== undefined) {
    const lines = [first, ...rest].map((text) => promptSchema.node('paragraph', null, textNodes(text, marks)))
    return transaction.replace(replaced, replaced + instead.length, new Slice(Fragment.from(lines), 1, 1))
  }
  const line = [...textNodes(dictationLead(state.doc)), ...textNodes(first, marks)]
  if (first) transaction.insert(state.doc.content.size - 1, line)
  const further = rest.map((text) => promptSchema.node('paragraph', null, textNodes(text, marks)))
  transaction.insert(transaction.doc.content.size, further)
  // A caret at the end stays at the end. Any other stays where it is.
  return state.selection.head === state.doc.content.size - 1 ? transaction.setSelection(Selection.atEnd(transaction.doc)) : transaction
}

/** Adds dictated words to a prompt's text that no field shows. */
export const withDictated = (prompt: string, words: string, instead?: string): string =>
  promptTextFromDoc(appendDictated(EditorState.create({ doc: promptDocFromText(prompt) }), words, instead).doc)

/** The separator before dictated words, so that consecutive dictations read as one text. */
function dictationLead(doc: Node): string {
  const before = doc.lastChild?.lastChild
  return !before || /\s$/.test(before.text ?? '') ? '' : ' '
}

function landingElement(lead: string, words: DictationText | undefined): HTMLElement {
  const element = document.createElement('span')
  element.className = 'dictation-words'
  element.contentEditable = 'false'
  if (words) {
    element.setAttribute('aria-live', 'polite')
    element.append(`${lead}${words.settled}`)
    if (words.interim) {
      const interim = document.createElement('span')
      interim.className = 'dictation-interim'
      interim.textContent = `${words.settled ? ' ' : ''}${words.interim}`
      element.append(interim)
    }
  }
  const mark = document.createElement('span')
  mark.className = 'dictation-landing'
  mark.ariaHidden = 'true'
  element.append(mark)
  return element
}
