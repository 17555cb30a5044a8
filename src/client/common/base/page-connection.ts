type PageConnection = 'secure' | 'certificate' | 'local' | 'insecure'

/** This computer, by any of its names. */
const LOOPBACK_HOST = /^(?:(?:.+\.)?localhost|127(?:\.\d{1,3}){3}|0\.0\.0\.0|\[::1\])$/i

/** Returns how secure a page's connection is. `certificateExceptions` are the hosts whose invalid certificate the person chose to trust. */
export function pageConnection(address: string, certificateExceptions: readonly string[] = []): PageConnection {
  const url = URL.parse(address)
  if (url?.protocol === 'https:') return certificateExceptions.includes(url.host) ? 'certificate' : 'secure'
  if (url?.protocol !== 'http:') return 'secure'
  return LOOPBACK_HOST.test(url.hostname) ? 'local' : 'insecure'
}
