/**
 * Tests an address against an extension's match pattern by splitting the pattern into scheme, host
 * and path, and comparing each with the parsed URL. The first part that differs answers false.
 * Host and path are only looked at once the scheme fits, and `<all_urls>` skips both.
 */
const ALL_URLS_SCHEMES = ['http', 'https', 'ws', 'wss', 'ftp', 'file']
const ANY_SCHEMES = ['http', 'https', 'ws', 'wss']
const PATTERN = /^(\*|[a-z][a-z\d+.-]*):\/\/([^/]*)(\/.*)$/i

/** Whether a content script with this match pattern runs at an address. */
export function matchesPattern(address: string, pattern: string): boolean {
  const url = URL.parse(address)
  if (!url) return false
  const scheme = url.protocol.slice(0, -1)
  if (pattern === '<all_urls>') return ALL_URLS_SCHEMES.includes(scheme)
  const [, wantedScheme = '', host = '', glob = ''] = PATTERN.exec(pattern) ?? []
  // The path group needs at least a slash, so an empty `glob` means that the pattern didn't parse.
  if (!glob || scheme === 'file') return false
  if (wantedScheme === '*' ? !ANY_SCHEMES.includes(scheme) : wantedScheme.toLowerCase() !== scheme) return false
  return matchesHost(url, host.toLowerCase()) && matchesGlob(url.pathname + url.search, glob)
}

function matchesHost({ hostname, port, protocol }: URL, wanted: string): boolean {
  const [, host = '', wantedPort = '*'] = /^(.*?)(?::(\*|\d+))?$/.exec(wanted) ?? []
  if (wantedPort !== '*' && wantedPort !== (port || (/^(https|wss):$/.test(protocol) ? '443' : '80'))) return false
  if (host === '*') return true
  if (!host.startsWith('*.')) return host !== '' && host === hostname
  // `*.a.test` matches `a.test` itself and `x.a.test`. The dot kept by `slice(1)` rules out
  // `xa.test`.
  return hostname === host.slice(2) || hostname.endsWith(host.slice(1))
}

/** Matches a text in which `*` stands for any characters. Takes linear time whatever the pattern. */
function matchesGlob(text: string, glob: string): boolean {
  const [first = '', ...pieces] = glob.split('*')
  const last = pieces.pop()
  if (last === undefined) return text === first
  if (!text.startsWith(first)) return false
  let at = first.length
  for (const piece of pieces) {
    const found = text.indexOf(piece, at)
    if (found < 0) return false
    at = found + piece.length
  }
  // The last piece may not reuse characters already matched: for `/a*a` and the text `/a`, `at` is
  // 2 but only 1 is left before the last piece, so it fails.
  return text.length - last.length >= at && text.endsWith(last)
}
