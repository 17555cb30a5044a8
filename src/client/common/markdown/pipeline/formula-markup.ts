import katex from 'katex'

/** Typesets a formula. An invalid one stays plain text. The markup needs the typesetter's own styles. */
export const formulaMarkup = (formula: string, isBlock: boolean): string =>
  katex
    .renderToString(formula, { displayMode: isBlock, errorColor: 'currentColor', strict: 'ignore', throwOnError: false })
    // Remove the copy of the source: sanitizers drop its wrapper, and screen readers would then read the formula twice.
    .replace(/<annotation[^]*?<\/annotation>|<\/?semantics>/g, '')
