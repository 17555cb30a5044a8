/** Finds the words that an ask was about. If they occur more than once, returns the occurrence nearest to where they were. */
export function findQuote(text: string, quote: string, near: number): { from: number; to: number } | undefined {
  if (!quote) return undefined
  const [before, after] = [text.lastIndexOf(quote, near), text.indexOf(quote, near)]
  if (before < 0 && after < 0) return undefined
  const from = after < 0 || (before >= 0 && near - before <= after - near) ? before : after
  return { from, to: from + quote.length }
}
