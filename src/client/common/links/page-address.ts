/** Formats an address for people: "example.com/a page". */
export function readableAddress(address: string): string {
  const url = URL.parse(address)
  if (!url) return address
  const text = withoutSlash(url.host + pathOf(url))
  try {
    return decodeURI(text)
  } catch {
    // The escapes use an encoding other than UTF-8.
    return text
  }
}

/** Formats an address for a list, including its query: "example.com/search?q=a". */
export function shownAddress(address: string): string {
  const url = URL.parse(address)
  return url ? withoutSlash(url.host + pathOf(url) + url.search) : address
}

const pathOf = ({ pathname }: URL) => (pathname === '/' ? '' : pathname)
const withoutSlash = (text: string) => text.replace(/\/$/, '')
