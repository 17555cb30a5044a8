/** A fence's first word is its language and what a program hung on to it: `ts:src/a.ts`, `js{3-5}`. */
export function splitLang(word: string): { language: string; suffix: string } {
  const [language] = /^[^:{}()[\],;=]*/.exec(word)!
  return { language, suffix: word.slice(language.length) }
}

/** All that follows a fence's language, as one text that is written back as it was read. */
export const infoOf = (suffix: string, meta: string | null | undefined): string => (meta ? `${suffix} ${meta}` : suffix)

/** What a fence opens with again. */
export function fenceWords(language: string, info: string): { lang: string | null; meta: string | null } {
  const blank = info.indexOf(' ')
  const suffix = blank < 0 ? info : info.slice(0, blank)
  return { lang: language + suffix || null, meta: blank < 0 ? null : info.slice(blank + 1) }
}
