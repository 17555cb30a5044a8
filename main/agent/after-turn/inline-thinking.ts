/** An answer without the thoughts that some models write into its text instead of beside it. */
export function withoutInlineThinking(text: string): string {
  const end = text.match(/<\/think(?:ing)?>/gi)?.at(-1)
  const said = end === undefined ? text : text.slice(text.lastIndexOf(end) + end.length)
  // Cut off in the middle of a thought, nothing was said.
  return said.replace(/<think(?:ing)?>[\s\S]*$/i, '').trim()
}
