/** A skill's name as a title. Many folders hold names made for commands, such as "release-notes". */
export const skillTitle = (name: string): string =>
  /^[a-z\d]+(?:[-_][a-z\d]+)*$/.test(name) ? name.charAt(0).toUpperCase() + name.slice(1).replaceAll(/[-_]/g, ' ') : name

const FOR_AGENTS = /^(?:Always )?Use (?:it|this|them|when|whenever)\b/i

/** What a skill does, without the sentences that tell agents when to use it. */
export function skillSummary(description: string): string {
  const sentences = description.split(/(?<=[.!?])\s+(?=\p{Lu})/u)
  return sentences.filter((sentence) => !FOR_AGENTS.test(sentence)).join(' ') || description
}
