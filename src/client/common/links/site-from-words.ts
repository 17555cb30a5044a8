const SCHEME = /^[a-z][a-z\d+.-]*:\/\//i
const SITE = /^[a-z\d_-]+(?:\.[a-z\d_-]+)+(?::\d+)?(?:\/.*)?$/i

/** Returns the web address that a text stands for, or undefined if it isn't one. */
export function siteFromWords(words: string): { host: string; url: string } | undefined {
  if (!words || /\s/.test(words)) return undefined
  const url = SCHEME.test(words) ? URL.parse(words) : SITE.test(words) ? URL.parse(`https://${words}`) : null
  return url ? { host: url.host, url: url.href } : undefined
}
