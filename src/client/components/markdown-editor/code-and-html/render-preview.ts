import { isFormula } from './code-block-schema.ts'
import { typeset } from './typeset.ts'

type Preview = string | HTMLElement
type RenderFence = (language: string, content: string) => Preview | undefined

/**
 * What a code block is drawn as in place of its code: null for one that is code, nothing while what draws it is still being fetched
 * and will `apply` it.
 */
export const renderPreview =
  (renderFence: RenderFence) =>
  (language: string, content: string, apply: (preview: Preview) => void): Preview | null | undefined => {
    const name = language.toLowerCase()
    if (!content.trim()) return null
    const fence = renderFence(name, content)
    if (fence) return fence
    if (name !== 'math' && !isFormula(name)) return null
    let preview: string | undefined
    typeset(content, true, (markup) => {
      preview = markup
      apply(markup)
    })
    return preview
  }
