const SCHEME = /^[a-z][a-z\d+.-]*:\/\//i
const SITE = /^[a-z\d_-]+(?:\.[a-z\d_-]+)+(?::\d+)?(?:\/.*)?$/i

/** The web address that words name, or nothing for words that are none. */
export function siteFromWords(words: string): { host: string; url: string } | undefined {
  if (!words || /\s/.test(words)) return undefined
  const url = SCHEME.test(words) ? URL.parse(words) : SITE.test(words) ? URL.parse(`https://${words}`) : null
  return url ? { host: url.host, url: url.href } : undefined
}
