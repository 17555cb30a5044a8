/** The leading texts that fit a number of characters once they are joined. */
export function withinBudget(texts: readonly string[], budget: number, separator = '\n'): string[] {
  let length = -separator.length
  const end = texts.findIndex((text) => (length += separator.length + text.length) > budget)
  return texts.slice(0, end < 0 ? undefined : end)
}
