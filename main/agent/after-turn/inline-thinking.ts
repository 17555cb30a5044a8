/** Removes the thoughts that some models write into their answer instead of beside it. */
export function withoutInlineThinking(text: string): string {
  const end = text.match(/<\/think(?:ing)?>/gi)?.at(-1)
  const said = end === undefined ? text : text.slice(text.lastIndexOf(end) + end.length)
  // If the answer ended in the middle of a thought, nothing is left.
  return said.replace(/<think(?:ing)?>[\s\S]*$/i, '').trim()
}
