/** The most things that are listed by name. The rest are counted. */
export const NAMED_MAX = 5
const AND = new Intl.ListFormat('en')

/** The first names, and how many there are besides: "3 more", after `lead`. */
export function fewNamed(names: readonly string[], lead = '', most = NAMED_MAX): string[] {
  const rest = names.length - most
  return [...names.slice(0, most), ...(rest > 0 ? [`${lead}${rest} more`] : [])]
}

/** The same within a sentence: "“a”, “b” and “c”". */
export const fewQuoted = (names: readonly string[]): string => AND.format(fewNamed(names.map((name) => `“${name}”`)))
