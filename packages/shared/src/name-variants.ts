// Names that look the same can differ on disk. Some systems store accents separately from their letters, and names of screenshots contain
// spaces and quotes that nobody types.

const typed = (name: string) => name.replace(/[\u202F\u00A0]/g, ' ').replace(/[\u2018\u2019]/g, "'")

/** Other spellings under which a name may exist, for a folder that can't be listed. */
export function nameVariants(name: string): string[] {
  const blanks = (text: string) => text.replace(/ (?=[AP]M\b)/gi, '\u202F')
  const curly = (text: string) => text.replaceAll("'", '\u2019')
  const spelled = [name, blanks(name), typed(name), curly(name), curly(blanks(name))]
  return [...new Set(spelled.flatMap((text) => [text, text.normalize('NFC'), text.normalize('NFD')]))].filter((text) => text !== name)
}

type Looks = {
  isThere: (path: string) => Promise<boolean>
  /** The names in a folder; undefined if it can't be listed. */
  names: (folder: string) => Promise<readonly string[] | undefined>
}

/**
 * An absolute path with each name spelled as on disk, as far as it exists. Names are compared folder by folder, since each may have been
 * given by another system. A name that is there as written wins.
 */
export async function spelledAsOnDisk(path: string, looks: Looks, separator = '/'): Promise<{ at: string; isThere: boolean }> {
  if (await looks.isThere(path)) return { at: path, isThere: true }
  const end = path.lastIndexOf(separator)
  const name = path.slice(end + 1)
  if (end < 0 || !name) return { at: path, isThere: false }
  const isTop = !path.slice(0, end).includes(separator)
  const folder = await spelledAsOnDisk(path.slice(0, isTop ? end + 1 : end), looks, separator)
  const below = (spelled: string) => folder.at + (folder.at.endsWith(separator) ? '' : separator) + spelled
  const found = folder.isThere ? await nameIn(folder.at, name, below, looks) : undefined
  return { at: below(found ?? name), isThere: found !== undefined }
}

async function nameIn(
  folder: string,
  name: string,
  below: (name: string) => string,
  { isThere, names }: Looks,
): Promise<string | undefined> {
  const listed = await names(folder)
  if (listed) {
    const sameBy = (key: (text: string) => string) => listed.find((each) => key(each) === key(name))
    return sameBy((text) => text) ?? sameBy((text) => text.normalize()) ?? sameBy((text) => typed(text).normalize())
  }
  for (const spelled of [name, ...nameVariants(name)]) if (await isThere(below(spelled))) return spelled
  return undefined
}
