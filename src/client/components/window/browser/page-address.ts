/** An address as people read it: "example.com/a page". */
export function readableAddress(address: string): string {
  const url = URL.parse(address)
  if (!url) return address
  const text = withoutSlash(url.host + pathOf(url))
  try {
    return decodeURI(text)
  } catch {
    // Its escapes are those of another encoding.
    return text
  }
}

/** An address as a row shows it, with what it asks for: "example.com/search?q=a". */
export function shownAddress(address: string): string {
  const url = URL.parse(address)
  return url ? withoutSlash(url.host + pathOf(url) + url.search) : address
}

const pathOf = ({ pathname }: URL) => (pathname === '/' ? '' : pathname)
const withoutSlash = (text: string) => text.replace(/\/$/, '')
