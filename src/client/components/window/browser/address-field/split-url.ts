/** An address as the field shows it: the site quiet, and where in it the page is loud. */
export function splitUrl(address: string, { withScheme = false } = {}): { host: string; rest: string } {
  const url = URL.parse(address)
  if (!url) return { host: address, rest: '' }
  const rest = url.pathname === '/' && !url.search ? '' : url.pathname + url.search
  return { host: withScheme ? `${url.protocol}//${url.host}` : url.host, rest }
}
