/** The parts of a certificate's subject by their keys, in capitals. The first value of a key counts. */
export function parseDistinguishedName(name: string): Map<string, string> {
  const parts = new Map<string, string>()
  for (let at = 0, equals; (equals = name.indexOf('=', at)) >= 0;) {
    const key = name.slice(at, equals).trim().toUpperCase()
    at = equals + 1
    while (name[at] === ' ') at++
    // Quotes hold commas; a quote in them is written twice.
    const quoted = /^"((?:[^"]|"")*)"?/.exec(name.slice(at))
    const comma = name.indexOf(',', at + (quoted?.[0].length ?? 0))
    const end = comma < 0 ? name.length : comma
    if (!parts.has(key)) parts.set(key, quoted ? quoted[1].replaceAll('""', '"') : name.slice(at, end).trim())
    at = end + 1
  }
  return parts
}
