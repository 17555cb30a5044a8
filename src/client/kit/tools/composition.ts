import { Plugin, PluginKey, type Transaction } from '@milkdown/kit/prose/state'

const composedKey = new PluginKey('composed')

/**
 * Changing decorations in a line would interrupt an input method that is composing there. Until it is done, plugins only move their
 * decorations along with the text. This plugin then tells them to compute them again.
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
/** How long the framework keeps the composed text together. */
const COMPOSED_MS = 60

/** Whether an input method is composing the text that a transaction changes. */
export const isComposing = (transaction: Transaction): boolean => transaction.getMeta('composition') !== undefined

/** Whether an input method has just finished, so that all decorations must be computed again. */
export const isComposed = (transaction: Transaction): boolean => transaction.getMeta(composedKey) === true
