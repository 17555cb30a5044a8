import { Plugin, PluginKey, type Transaction } from '@milkdown/kit/prose/state'

const composedKey = new PluginKey('composed')

/**
 * Marks drawn into a line would end what an input method is composing there. Until it is done, a plugin only moves its marks
 * along with the text; this one then asks for them anew.
 */
export const compositionPlugin = new Plugin({
  key: composedKey,
  props: {
    handleDOMEvents: {
      compositionend(view) {
        // The editor reads the composed words after this event.
        setTimeout(() => {
          if (!view.isDestroyed && !view.composing) view.dispatch(view.state.tr.setMeta(composedKey, true))
        }, COMPOSED_MS)
        return false
      },
    },
  },
})
/** The framework holds the composed text together for as long. */
const COMPOSED_MS = 60

/** Whether an input method is at work on the text that a transaction changes. */
export const isComposing = (transaction: Transaction): boolean => transaction.getMeta('composition') !== undefined

/** Whether an input method has ended its work, and all marks are to be found again. */
export const isComposed = (transaction: Transaction): boolean => transaction.getMeta(composedKey) === true
