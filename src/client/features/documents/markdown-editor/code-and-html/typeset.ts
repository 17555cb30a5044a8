/*
 * Draws a formula synchronously once the typesetter is in memory. Before that, callers share a
 * single load of it and its stylesheet, and draw afterwards; a failed load draws nothing but lets
 * a later call try again.
 */
import type { formulaMarkup } from '../../../../common/markdown/pipeline/formula-markup.ts'

let markupOf: typeof formulaMarkup | undefined
let loading: Promise<void> | undefined

/** Typesets a formula at once, or as soon as the typesetter has loaded. */
export function typeset(formula: string, isBlock: boolean, show: (markup: string) => void): void {
  const draw = () => {
    if (markupOf) show(markupOf(formula, isBlock))
  }
  if (markupOf) return draw()
  loading ??= Promise.all([import('../../../../common/markdown/pipeline/formula-markup.ts'), import('katex/dist/katex.min.css')]).then(
    ([module]) => void (markupOf = module.formulaMarkup),
    () => void (loading = undefined),
  )
  void loading.then(draw)
}
