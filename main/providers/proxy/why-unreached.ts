import { hasProxyScript, proxyOf } from '../../base/network/network.ts'
import { isPublicPage } from '../../base/network/public-addresses.ts'

/** The codes of refused certificates. */
const CERTIFICATE = /^(?:CERT_|DEPTH_ZERO_|ERR_TLS_CERT_|SELF_SIGNED_|UNABLE_TO_)/
/** The name couldn't be looked up, or no connection came about. */
const NO_CONNECTION = /^(?:EAI_AGAIN|ECONN|EHOSTUNREACH|ENETUNREACH|ENOTFOUND|ETIMEDOUT|UND_ERR_CONNECT_TIMEOUT)/

/** Explains to the person how the network stands between them and a server. Undefined if nothing shows that it does. */
export function whyUnreached(address: URL, cause: Error): string | undefined {
  const { code = '' } = cause as NodeJS.ErrnoException
  if (CERTIFICATE.test(code)) {
    return `This computer doesn’t trust the certificate that came for ${address.host}. A company’s or school’s network or a virus scanner may be in between. Ask who looks after it to install its certificate on this computer.`
  }
  const proxy = proxyOf(address)
  if (proxy) {
    const { host, username } = new URL(proxy)
    const signIn = username ? '' : ' If it wants a password, open a page in Browser and sign in there.'
    return `This network is in between: its proxy, ${host}, doesn’t let Tesselwick through.${signIn} Check the proxy in your system’s network settings, or ask who looks after the network.`
  }
  if (!hasProxyScript() || !NO_CONNECTION.test(code) || !isPublicPage(address.href)) return undefined
  return 'This network is in between: your system is set to find its proxy with a script, which Tesselwick doesn’t support. Enter the proxy itself in the system’s network settings, then try again.'
}
