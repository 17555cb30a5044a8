import { isPublicPage } from '../../base/network/public-addresses.ts'

/**
 * Why an app may not be called at an address; undefined if it may. Plain http works only within the person's own network. An address named
 * by a server on the internet, for its sign-in for example, may not lead to a server on this computer.
 */
export function checkAppUrl(address: string | URL, namedBy?: string | URL): string | undefined {
  const url = URL.parse(address)
  if (!url || !/^https?:$/.test(url.protocol)) return `${String(address)} is not a web address.`
  if (url.username || url.password) return 'The address holds a user name or a password. Leave them out, and ask the user for the key.'
  const isPublic = isPublicPage(url.href)
  if (url.protocol === 'http:' && isPublic) return `${url.origin} is reached without encryption. Use its https address.`
  if (namedBy && !isPublic && isPublicPage(String(namedBy)))
    return `${new URL(namedBy).origin} names an address in your own network (${url.origin}).`
  return undefined
}
