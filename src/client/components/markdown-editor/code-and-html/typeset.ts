import type katex from 'katex'

let typesetter: typeof katex | undefined
let loading: Promise<void> | undefined

/** Typesets a formula: at once where that has come already, else as soon as it does. What does not read as one stays quiet text. */
export function typeset(formula: string, isBlock: boolean, show: (markup: string) => void): void {
  const draw = () => {
    const markup = typesetter?.renderToString(formula, {
      displayMode: isBlock,
      errorColor: 'currentColor',
      strict: 'ignore',
      throwOnError: false,
    })
    // The wrapper around the source is no element that sanitisers let through; its text would be read out twice.
    if (markup) show(markup.replace(/<annotation[^]*?<\/annotation>|<\/?semantics>/g, ''))
  }
  if (typesetter) return draw()
  loading ??= Promise.all([import('katex'), import('katex/dist/katex.min.css')]).then(
    ([module]) => void (typesetter = module.default),
    () => void (loading = undefined),
  )
  void loading.then(draw)
}
