/** Splits an address for display. The host is shown faintly, and the path within the site clearly. */
export function splitUrl(address: string, { withScheme = false } = {}): { host: string; rest: string } {
  const url = URL.parse(address)
  if (!url) return { host: address, rest: '' }
  const rest = url.pathname === '/' && !url.search ? '' : url.pathname + url.search
  return { host: withScheme ? `${url.protocol}//${url.host}` : url.host, rest }
}
