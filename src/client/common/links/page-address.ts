/** Formats an address for people: "example.com/a page". */
export function readableAddress(address: string): string {
  const url = URL.parse(address)
  return url ? withoutEscapes(withoutSlash(url.host + pathOf(url))) : address
}

/** Formats an address for a list, including its query: "example.com/search?q=a". */
export function shownAddress(address: string): string {
  const url = URL.parse(address)
  return url ? withoutEscapes(withoutSlash(url.host + pathOf(url) + url.search)) : address
}

/** Characters that can't be seen, or that change the order of others. With them, an address would look like another one. */
const MISLEADING = /(?! )[\p{C}\p{Z}\p{Default_Ignorable_Code_Point}]/gu

/**
 * Shows an address's escaped characters as people write them: "Spring tour", not "Spring%20tour". Those that would read as a part of the
 * address, such as a slash, stay escaped, and so does "%", which would read as the start of another escape.
 */
export const withoutEscapes = (address: string): string =>
  address.replace(/(?:%[\da-f]{2})+/gi, (escapes) => {
    try {
      return decodeURI(escapes.replaceAll('%25', '%2525')).replace(MISLEADING, encodeURIComponent)
    } catch {
      return escapes // They use an encoding other than UTF-8.
    }
  })

const pathOf = ({ pathname }: URL) => (pathname === '/' ? '' : pathname)
const withoutSlash = (text: string) => text.replace(/\/$/, '')
