/**
 * A name of several words matches in any case. A single word must be written exactly like the project, or "home" would always mean "Home".
 */
const stands = (name: string, words: string): boolean => {
  const isSeveral = /\s/.test(name.trim())
  const [text, wanted] = isSeveral ? [words.toLowerCase(), name.toLowerCase()] : [words, name]
  for (let at = text.indexOf(wanted); at >= 0; at = text.indexOf(wanted, at + 1)) {
    if (!isWordPart(text[at - 1]) && !isWordPart(text[at + wanted.length])) return true
  }
  return false
}
const isWordPart = (character: string | undefined) => character !== undefined && /[\p{L}\p{N}]/u.test(character)

/** The project whose full name appears in a text. If there are several, the longest name wins. */
export function projectNamedIn<Project extends { name: string }>(words: string, projects: readonly Project[]): Project | undefined {
  return projects
    .filter(({ name }) => name.trim() !== '' && stands(name.trim(), words))
    .toSorted((one, other) => other.name.length - one.name.length)[0]
}
