import type katex from 'katex'

let typesetter: typeof katex | undefined
let loading: Promise<void> | undefined

/** Typesets a formula at once, or as soon as the typesetter has loaded. An invalid formula stays plain text. */
export function typeset(formula: string, isBlock: boolean, show: (markup: string) => void): void {
  const draw = () => {
    const markup = typesetter?.renderToString(formula, {
      displayMode: isBlock,
      errorColor: 'currentColor',
      strict: 'ignore',
      throwOnError: false,
    })
    // Remove the copy of the source: sanitizers drop its wrapper, and screen readers would then read the formula twice.
    if (markup) show(markup.replace(/<annotation[^]*?<\/annotation>|<\/?semantics>/g, ''))
  }
  if (typesetter) return draw()
  loading ??= Promise.all([import('katex'), import('katex/dist/katex.min.css')]).then(
    ([module]) => void (typesetter = module.default),
    () => void (loading = undefined),
  )
  void loading.then(draw)
}
