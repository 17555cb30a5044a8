/**
 * Other spellings under which a path may exist on disk, for when it isn't found as given. Some systems store accents separately from their
 * letters, and names of screenshots contain spaces and quotes that nobody types.
 */
export function nameVariants(path: string): string[] {
  const blanks = (text: string) => text.replace(/ (?=[AP]M\b)/gi, '\u202F')
  const typed = (text: string) => text.replace(/[\u202F\u00A0]/g, ' ').replace(/[\u2018\u2019]/g, "'")
  const curly = (text: string) => text.replaceAll("'", '\u2019')
  const spelled = [path, blanks(path), typed(path), curly(path), curly(blanks(path))]
  return [...new Set(spelled.flatMap((text) => [text, text.normalize('NFC'), text.normalize('NFD')]))].filter((text) => text !== path)
}
